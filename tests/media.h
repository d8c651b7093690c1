// Sound files and movies for tests, and what ffmpeg's own command line makes of them.
#pragma once

#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "base/little_endian.h"
#include "file_contents.h"
#include "run_command.h"
#include "temp_folder.h"

namespace recomp::test {

using File = std::vector<uint8_t>;

// The file that a command writes when its name is put between the two halves.
inline File OutputOf(const std::string& command, const std::string& rest = "") {
  const TempFolder folder;
  if (RunCommand(command + " '" + folder / "out" + "' " + rest).exit_code != 0) {
    throw std::runtime_error("failed: " + command);
  }
  const std::string bytes = Contents(folder / "out");
  return {bytes.begin(), bytes.end()};
}

// A sound that rises in the left channel and stays in the right, encoded with these options.
inline File Encode(const std::string& options, double seconds = 0.5) {
  return OutputOf(
      "ffmpeg -nostdin -v error -f lavfi -i 'aevalsrc=0.8*sin(9000*t*t)|0.4*sin(2000*t):d=" +
      std::to_string(seconds) + "' " + options);
}

// Without the header by which ffmpeg would cut the encoder's delay off.
inline constexpr const char* kPlainMp3 = "-f mp3 -write_xing 0 -id3v2_version 0";

// The arguments are those of tools/make_movie.py.
inline File MakeMovie(const std::string& arguments) {
  return OutputOf(MAKE_MOVIE, arguments);
}

inline File Decode(const File& file, const std::string& options) {
  const TempFolder folder;
  PutContents(folder / "in", {reinterpret_cast<const char*>(file.data()), file.size()});
  return OutputOf("ffmpeg -nostdin -v error -i '" + folder / "in" + "' " + options);
}

inline std::vector<float> DecodeSound(const File& file, const std::string& options = "") {
  const File bytes = Decode(file, options + " -f f32le");
  std::vector<float> values(bytes.size() / sizeof(float));
  std::memcpy(values.data(), bytes.data(), bytes.size());
  return values;
}

// WAVE files by hand.

inline File Chunk(std::string_view id, const File& body) {
  File chunk(id.begin(), id.end());
  le::Append(chunk, static_cast<uint32_t>(body.size()), 4);
  for (const uint8_t byte : body) chunk.push_back(byte);
  if (body.size() % 2) chunk.push_back(0);
  return chunk;
}

inline File FormatChunk(uint32_t channels, uint32_t rate, uint32_t bits, uint32_t tag = 1) {
  File body;
  le::Append(body, tag | channels << 16, 4);
  le::Append(body, rate, 4);
  le::Append(body, rate * channels * bits / 8, 4);
  le::Append(body, channels * bits / 8 | bits << 16, 4);
  return Chunk("fmt ", body);
}

inline File Riff(const std::vector<File>& chunks) {
  File body = {'W', 'A', 'V', 'E'};
  for (const File& chunk : chunks) body.insert(body.end(), chunk.begin(), chunk.end());
  return Chunk("RIFF", body);
}

inline File Pcm16(const std::vector<int16_t>& samples) {
  File bytes;
  for (const int16_t sample : samples) le::Append(bytes, sample, 2);
  return bytes;
}

inline File Wave(const std::vector<int16_t>& samples, uint32_t rate, uint32_t channels = 1) {
  return Riff({FormatChunk(channels, rate, 16), Chunk("data", Pcm16(samples))});
}

}  // namespace recomp::test
