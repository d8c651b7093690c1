/*
 * Finds resources by name in the archives and turns them into layers, phrases and glyphs, which
 * are painted on a canvas. OpenArchives has to run first, since it builds the list that Read
 * searches. Layers and glyphs are not copied out of a resource but point into its bytes, so
 * neither the files nor the inflated data may be freed while they are in use. Painting takes its
 * clipping from Drawable and sets its pixels through Blend.
 */
#include "game/engine/art.h"

#include "game/engine/text.h"

typedef struct Resource {
  char name[64];
  Bytes stored;
  // Empty until Read first needs a gzipped resource, and kept from then on.
  Bytes inflated;
} Resource;

static Node* resources;

// Copies a text that follows its 16-bit length, as far as it fits, and gives what comes behind it.
static const BYTE* Counted(const BYTE* at, char* text, int capacity) {
  // A longer text is cut to leave room for the zero, but the returned pointer still skips the
  // whole of it.
  const int kept = Min(U16(at), capacity - 1);
  __builtin_memcpy(text, at + 2, kept);
  text[kept] = 0;
  return at + 2 + U16(at);
}

static void OpenArchive(const char* path) {
  const Bytes file = ReadWhole(path);
  if (!file.data) Fail("%s is missing", path);
  // The word at offset 4 leads to the directory, which begins with the number of its entries; `at`
  // is put behind that number.
  const BYTE* at = file.data + U32(file.data + 4) + 4;
  for (DWORD left = U32(at - 4); left > 0; --left) {
    Resource* const resource = Allocate(sizeof *resource);
    // An entry starts with the offset and the size of its data; the name follows at byte 16.
    resource->stored = (Bytes){file.data + U32(at), U32(at + 4)};
    at = Counted(at + 16, resource->name, sizeof resource->name);
    for (int further_text = 0; further_text < 2; ++further_text) at += 2 + U16(at);
    at += 4;
    // Put at the front, so among resources that match a name Read meets the one added last:
    // text.qvr comes before varnholt.qvr.
    InsertBefore(resources->next, resource);
  }
}

void OpenArchives(void) {
  resources = NewList();
  OpenArchive("Data\\varnholt.qvr");
  OpenArchive("Data\\text.qvr");
}

static const BYTE* Read(const char* name) {
  // The bytes 1F 8B that begin gzip data, read as a little-endian word.
  enum { kGzip = 0x8B1F };
  FOR_EACH(node, resources) {
    Resource* const resource = node->item;
    if (!StartsWith(resource->name, name)) continue;
    const Bytes stored = resource->stored;
    if (U16(stored.data) != kGzip) return stored.data;
    if (!resource->inflated.data) resource->inflated = Gunzip(stored.data, stored.size);
    return resource->inflated.data;
  }
  Fail("the archives have no %s", name);
  return NULL;
}

// Ours all have an alpha plane, and nothing behind it.
Layer FindLayer(const char* sheet, const char* name) {
  char text[kMaxText];
  Print(text, "layers.%s.qvd", sheet);
  // Read is done with the path when it returns, so `text` can hold the names of the layers from
  // here on.
  const BYTE* at = Read(text) + 2;
  for (int left = U16(at - 2); left > 0; --left) {
    Layer layer = {.palette = at + 4};
    at = Counted(layer.palette + 3 * U16(at), text, sizeof text);
    __builtin_memcpy(&layer.box, at + 1, sizeof layer.box);
    layer.rows = at + 17;
    layer.pixels = layer.rows + 8 * Height(layer.box);
    // A row has 8 bytes: begin, end and the offset of its first pixel. The last row thus gives the
    // number of pixels: with begin 3, end 10 and offset 93 it is 93 + 10 - 3 = 100, and their
    // alpha takes 50 bytes.
    const BYTE* const last_row = layer.pixels - 8;
    const DWORD count = U32(last_row + 4) + U16(last_row + 2) - U16(last_row);
    layer.alpha = layer.pixels + count;
    if (Equal(text, name)) return layer;
    at = layer.alpha + (count + 1) / 2;
  }
  Fail("%s has no layer %s", sheet, name);
  return (Layer){0};
}

void PaintLayer(const Canvas* canvas, const Layer* layer, int x, int y) {
  const Rect area = Drawable(canvas, Sized(x, y, Width(layer->box), Height(layer->box)));
  for (int row = area.t; row < area.b; ++row) {
    const BYTE* const run = layer->rows + 8 * (row - y);
    const int begin = x + U16(run), end = Min(x + U16(run + 2), area.r);
    const DWORD offset = U32(run + 4);
    WORD* const line = PixelAt(canvas, 0, row);
    for (int column = Max(begin, area.l); column < end; ++column) {
      // Counted from the unclipped begin, so that a run cut at the left skips its hidden pixels.
      const DWORD i = offset + column - begin;
      const BYTE* const colour = layer->palette + 3 * layer->pixels[i];
      // A palette entry lies as blue, green, red. The even pixel has the lower half of an alpha
      // byte: pixel 5 is in byte 2, shifted down by 4.
      Blend(line + column, U16(colour) | colour[2] << 16, layer->alpha[i / 2] >> i % 2 * 4 & 15);
    }
  }
}

// The table has two cells in each row. The answer lasts until the next call.
const char* Phrase(const char* english) {
  static char text[128];
  const BYTE* at = Read("table.phrases.qvd") + 4;
  for (int left = U32(at - 4); left > 0; --left) {
    at = Counted(at + 2, text, sizeof text);
    // Compared now, because the second cell overwrites the first in the same buffer.
    const BOOL found = Equal(text, english);
    at = Counted(at, text, sizeof text);
    if (found) return text;
  }
  // A text without a row comes back as the caller's own pointer.
  return english;
}

// Packed, because glyphs follow each other without padding and can begin at odd addresses.
typedef struct __attribute__((packed)) Glyph {
  int width, height, before, after;
  BYTE pixels[];  // ink in the upper four bits
} Glyph;

// Our fonts have a glyph for each byte from their first on.
static const Glyph* GlyphOf(BYTE letter, int size) {
  static const Glyph* glyphs[37][256];
  // The space shows whether a font is loaded and replaces letters that the font lacks, so each
  // font must have one.
  if (!glyphs[size][' ']) {
    char name[kMaxText];
    Print(name, "font.prose.%d.qvd", size);
    const BYTE* const font = Read(name);
    const Glyph* glyph = (const Glyph*)(font + 7);
    for (int i = 0; i < font[6]; ++i) {
      glyphs[size][font[2] + i] = glyph;
      glyph = (const Glyph*)(glyph->pixels + glyph->width * glyph->height);
    }
  }
  return glyphs[size][letter] ? glyphs[size][letter] : glyphs[size][' '];
}

int TextWidth(const char* text, int size) {
  int width = 0;
  for (; *text; ++text) {
    const Glyph* const glyph = GlyphOf(*text, size);
    // The same steps as in PaintText; if they differ, centred text and the text cursor are off.
    width += glyph->before + glyph->width + glyph->after;
  }
  return width;
}

void PaintText(const Canvas* canvas, Point at, const char* text, int size, DWORD colour) {
  for (; *text; ++text) {
    const Glyph* const glyph = GlyphOf(*text, size);
    at.x += glyph->before;
    const Rect area = Drawable(canvas, Sized(at.x, at.y, glyph->width, glyph->height));
    for (int y = area.t; y < area.b; ++y) {
      for (int x = area.l; x < area.r; ++x) {
        // The upper four bits of the ink are just the 0 to 15 that Blend expects.
        Blend(PixelAt(canvas, x, y), colour,
              glyph->pixels[(y - at.y) * glyph->width + x - at.x] >> 4);
      }
    }
    at.x += glyph->width + glyph->after;
  }
}

void PaintCentred(const Canvas* canvas, Rect rect, const char* text, int size, DWORD colour) {
  // The size serves as the height of the line. Text wider than the rectangle sticks out evenly on
  // both sides.
  const Point at = {(rect.l + rect.r - TextWidth(text, size)) / 2, (rect.t + rect.b - size) / 2};
  PaintText(canvas, at, text, size, colour);
}
