/*
 * Decodes a JPEG in two passes: ReadSize finds the dimensions in the raw bytes, so that they can
 * be checked and the picture allocated, and then the library writes its rows straight into that
 * memory. The library's errors come back by a long jump into Decode. DecodeJpeg owns the decoder
 * state and the picture, so both outlive the jump.
 */
#include "hooks/wings/jpeg.h"

#include <csetjmp>
#include <cstdio>

// It needs <cstdio> before it.
#include <jpeglib.h>

#include "base/scope_exit.h"

namespace recomp::gen {
namespace {

using qv::random_map::Image;

// Limits the allocation: 8192 by 8192 pixels of four bytes are 256 MiB.
constexpr int kLongestSide = 8192;

constexpr uint8_t kMarker = 0xFF, kStartOfImage = 0xD8;
constexpr size_t kSegmentLength = 2, kFrameHeight = 5, kFrameWidth = 7, kFrameHeaderSize = 9;

// The three others in this range are tables and a reserved one.
constexpr bool IsFrameHeader(uint8_t marker) {
  return marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
}

void ReadSize(std::span<const uint8_t> file, Image& picture) {
  if (file.size() <= 4 || file[0] != kMarker || file[1] != kStartOfImage) return;
  const auto number = [&](size_t at) { return file[at] << 8 | file[at + 1]; };
  // A segment's length counts its own two bytes but not the two of the marker: one at 2 with
  // length 16 leads to the next at 20. The size check keeps the header reads below inside the
  // file. If the walk ends without a frame header, the picture stays empty.
  for (size_t at = 2; at + kFrameHeaderSize < file.size() && file[at] == kMarker;
       at += 2 + number(at + kSegmentLength)) {
    if (!IsFrameHeader(file[at + 1])) continue;
    picture.h = number(at + kFrameHeight);
    picture.w = number(at + kFrameWidth);
    return;
  }
}

struct Decoder {
  jpeg_decompress_struct state{};
  jpeg_error_mgr errors{};
  std::jmp_buf failed;
};

// The library leaves by a long jump, so nothing here may need destroying.
bool Decode(Decoder& decoder, std::span<const uint8_t> file, Image& picture) {
  jpeg_decompress_struct* const state = &decoder.state;
  state->err = jpeg_std_error(&decoder.errors);
  // Lets error_exit find the jump buffer from the bare library pointer; jpeg_create_decompress
  // keeps this field and err.
  state->client_data = &decoder;
  decoder.errors.output_message = [](j_common_ptr) {};
  decoder.errors.error_exit = [](j_common_ptr from) {
    std::longjmp(static_cast<Decoder*>(from->client_data)->failed, 1);
  };
  // Must come before the first library call that can fail, as error_exit may not return and needs
  // a place to jump to.
  if (setjmp(decoder.failed)) return false;

  jpeg_create_decompress(state);
  jpeg_mem_src(state, file.data(), file.size());
  jpeg_read_header(state, TRUE);
  // In a damaged file it may find another header than we did.
  if (static_cast<int>(state->image_width) != picture.w ||
      static_cast<int>(state->image_height) != picture.h) {
    // The rows go straight into the picture, so a larger size than the one allocated would write
    // past its end.
    return false;
  }
  // In memory blue comes first, which read as a little-endian word is 0xAARRGGBB.
  state->out_color_space = JCS_EXT_BGRA;
  jpeg_start_decompress(state);
  while (state->output_scanline < state->output_height) {
    auto* row =
        reinterpret_cast<JSAMPROW>(&picture.At(0, static_cast<int>(state->output_scanline)));
    jpeg_read_scanlines(state, &row, 1);
  }
  return true;
}

}  // namespace

bool DecodeJpeg(std::span<const uint8_t> file, Image* picture, std::string* reason) {
  *picture = {};
  ReadSize(file, *picture);
  if (picture->empty() || picture->w > kLongestSide || picture->h > kLongestSide) {
    *reason = picture->empty() ? "no JPEG frame header" : "too large";
    return false;
  }
  *picture = Image::Filled(picture->w, picture->h, 0);

  Decoder decoder;
  // Runs on success and failure alike. The state starts zeroed, so destroying it is fine even if
  // creation broke off.
  const ScopeExit release([&] { jpeg_destroy_decompress(&decoder.state); });
  if (Decode(decoder, file, *picture)) return true;
  char message[JMSG_LENGTH_MAX];
  decoder.errors.format_message(reinterpret_cast<j_common_ptr>(&decoder.state), message);
  *reason = message;
  return false;
}

}  // namespace recomp::gen
