// translate EXECUTABLE FOLDER: writes the functions of an executable that we built ourselves as
// C++, in the form in which the runtime runs guest code, with their table.
#include <algorithm>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "translate/operands.h"
#include "translate/writer.h"

namespace translate {
namespace {

// The build needs to know the names of the files beforehand.
constexpr int kUnits = 8;

// Entries whose function is written by hand.
constexpr uint32_t kReplaced[] = {
#define REPLACED(va) 0x##va,
#include "hooks/replaced.inc"
#undef REPLACED
};

bool IsReplaced(uint32_t va) {
  return std::find(std::begin(kReplaced), std::end(kReplaced), va) != std::end(kReplaced);
}

// A file that did not change keeps its time, and what was made from it need not be made again.
void Update(const std::filesystem::path& path, const std::string& text) {
  std::ifstream old(path, std::ios::binary);
  if (old && std::string{std::istreambuf_iterator<char>(old), {}} == text) return;
  old.close();
  std::ofstream(path, std::ios::binary) << text;
}

std::string Declarations(const std::set<uint32_t>& entries) {
  std::string text;
  for (const uint32_t entry : entries) text += "void " + NameOf(entry) + "(Ctx&);\n";
  return text;
}

void WriteUnits(const Image& image, const Code& code, const std::filesystem::path& folder) {
  size_t left = 0;
  for (const auto& [entry, function] : code.functions()) left += function.insns.size();
  auto next = code.functions().begin();
  for (int unit = 0; unit < kUnits; ++unit) {
    std::ostringstream functions;
    std::set<uint32_t> called;
    const size_t share = left / (kUnits - unit);
    for (size_t taken = 0; next != code.functions().end() && (taken < share || unit == kUnits - 1);
         ++next) {
      const Function& function = next->second;
      const auto name = image.functions.find(next->first);
      functions << "\n// " << (name == image.functions.end() ? "inside a function" : name->second)
                << "\n";
      WriteFunction(functions, code, function, IsReplaced(next->first), called);
      taken += function.insns.size();
      left -= function.insns.size();
    }
    char file[16];
    std::snprintf(file, sizeof file, "gen_%03d.cpp", unit);
    Update(folder / file,
           "#include \"runtime/lifted.h\"\n\nnamespace recomp::gen {\n"
           "using namespace lift;\n\n" +
               Declarations(called) + functions.str() + "\n}  // namespace recomp::gen\n");
  }
}

void WriteTable(const Code& code, const std::filesystem::path& folder) {
  std::set<uint32_t> entries;
  std::string rows;
  for (const auto& [entry, function] : code.functions()) {
    entries.insert(entry);
    rows += "    {" + Hex(entry) + ", gen::" + NameOf(entry) + "},\n";
  }
  Update(folder / "lifted_table.cpp",
         "#include \"runtime/dispatch.h\"\n\nnamespace recomp {\nnamespace gen {\n" +
             Declarations(entries) +
             "}  // namespace gen\n\nextern const LiftedFn kLiftedFunctions[] = {\n" + rows +
             "};\nextern const uint32_t kLiftedFunctionCount = " + std::to_string(entries.size()) +
             ";\n\nnamespace {\nconst bool registered =\n"
             "    (RegisterLiftedFunctions(kLiftedFunctions, kLiftedFunctionCount), true);\n"
             "}  // namespace\n}  // namespace recomp\n");
}

}  // namespace
}  // namespace translate

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fprintf(stderr, "usage: translate EXECUTABLE FOLDER\n");
    return 2;
  }
  try {
    const translate::Image image(argv[1]);
    const translate::Code code(image);
    std::filesystem::create_directories(argv[2]);
    translate::WriteUnits(image, code, argv[2]);
    translate::WriteTable(code, argv[2]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "translate: %s\n", error.what());
    return 1;
  }
  return 0;
}
