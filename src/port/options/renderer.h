// Who draws the game: "gpu", "soft", or "auto", which gives the GPU up once it has proved too slow.
// A choice holds from the next start. No screen offers it so far, and start-up does not load it:
// QV_GFX alone decides. For any thread.
#pragma once

#include <chrono>
#include <string>
#include <vector>

namespace qv {

// Sets QV_GFX where the choice saved in the folder asks for the software device, unless it is set.
void LoadRenderer(const std::string& data_dir);

std::string RendererChoice();
void SetRenderer(const std::string& choice);  // an unknown one is ignored

// As a panel would list and name them.
std::vector<std::string> RendererChoices();
std::string RendererChoiceName(const std::string& choice, const std::string& lang);

// How long a frame took, for "auto" to judge the GPU by.
void NotePresent(double ms,
                 std::chrono::steady_clock::time_point now = std::chrono::steady_clock::now());

}  // namespace qv
