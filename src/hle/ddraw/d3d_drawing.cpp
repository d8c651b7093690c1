// Scenes, clears and draws of IDirect3DDevice7, and the vertex buffers that it draws from.
#include <algorithm>
#include <optional>
#include <span>

#include "gfx/vertex_format.h"
#include "hle/arguments.h"
#include "hle/ddraw/common.h"
#include "hle/ddraw/direct3d.h"
#include "hle/ddraw/state.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::ddraw {
namespace {

// The drawing device, for a method that needs nothing of its own object but that it is one.
gfx::Device& GfxOf(Ctx& c) {
  Dev(c);
  return Gfx();
}

template <class T>
const T* HostView(uint32_t address) {
  // Guest address 0 becomes a host null and does not go through GPtr, so a list that the game left
  // out still reads as left out.
  return address ? reinterpret_cast<const T*>(GPtr(address)) : nullptr;
}

uint64_t hle_Dev7_BeginScene(Ctx& c) {
  GfxOf(c).BeginScene();
  return kD3D_OK;
}
const Export r_BeginScene("IDirect3DDevice7::BeginScene", 1, hle_Dev7_BeginScene);

uint64_t hle_Dev7_EndScene(Ctx& c) {
  GfxOf(c).EndScene();
  return kD3D_OK;
}
const Export r_EndScene("IDirect3DDevice7::EndScene", 1, hle_Dev7_EndScene);

uint64_t hle_Dev7_Clear(Ctx& c) {
  const uint32_t count = Arg32(c, 1);
  // The rectangles are used where they lie in guest memory, so gfx::Rect must have the guest's
  // layout.
  const gfx::Rect* rects = HostView<gfx::Rect>(Arg32(c, 2));
  const uint32_t flags = Arg32(c, 3);
  const uint32_t color = Arg32(c, 4);
  // The depth is passed as a float in its argument slot, so it is not converted from an integer.
  const float z = hle::ArgFloat(c, 5);
  const uint32_t stencil = Arg32(c, 6);
  GfxOf(c).Clear(count, rects, flags, color, z, stencil);
  return kD3D_OK;
}
const Export r_Clear("IDirect3DDevice7::Clear", 7, hle_Dev7_Clear);

// Draws. All four have the kind of primitive as argument 1 and their vertices in 2 to 4; the
// indexed ones have their indices in 5 and 6.

struct Vertices {
  // The address is the guest's, and Draw turns it into a host pointer. The format is an FVF code,
  // from which Draw works out the stride.
  uint32_t fvf = 0;
  uint32_t address = 0;
  uint32_t count = 0;
};
using Indices = std::span<const uint16_t>;

Vertices VerticesInMemory(Ctx& c) {
  return {.fvf = Arg32(c, 2), .address = Arg32(c, 3), .count = Arg32(c, 4)};
}

// Those of them that the buffer holds. Nothing when it is no vertex buffer.
std::optional<Vertices> VerticesInBuffer(Ctx& c) {
  const VertexBuffer* buffer = com::As<VertexBuffer>(Arg32(c, 2));
  if (!buffer) return std::nullopt;
  // Start is limited first, so that the subtraction below cannot wrap. In a buffer of 100, a start
  // of 90 and a count of 20 give 10 vertices; a start of 120 gives none.
  const uint32_t start = std::min(Arg32(c, 3), buffer->desc.dwNumVertices);
  const uint32_t count = std::min(Arg32(c, 4), buffer->desc.dwNumVertices - start);
  // The address already includes the start, so indices count from the start vertex and not from
  // the beginning of the buffer.
  return Vertices{buffer->desc.dwFVF, buffer->mem + start * buffer->stride, count};
}

// With QV_CHECK_INDICES, tells of the first draws that name a vertex which they do not bring.
Indices CheckIndices(Ctx& c, const char* method, uint32_t vertex_count) {
  constexpr int kMostWarnings = 20;
  // The variable is looked up once, on the first indexed draw; setting it later has no effect.
  static const bool check = Env("CHECK_INDICES") != nullptr;
  // One count for both indexed methods, not one for each.
  static int warnings = 0;
  const uint16_t* first = HostView<uint16_t>(Arg32(c, 5));
  // Without an index address the span is empty, whatever count the game gives.
  const Indices indices(first, first ? Arg32(c, 6) : 0);
  // The search for the largest index walks the whole list on each draw, so it is skipped when
  // nobody asked for it or enough has been said.
  if (!check || warnings == kMostWarnings) return indices;
  const uint32_t largest = indices.empty() ? 0 : std::ranges::max(indices);
  // With 4 vertices, index 3 passes and index 4 is told of. The draw goes ahead with the same
  // indices in either case.
  if (largest >= vertex_count) {
    ++warnings;
    WarnF("%s: max index %u >= vertex count %u (%u indices)\n", method, largest, vertex_count,
          static_cast<uint32_t>(indices.size()));
  }
  return indices;
}

uint32_t Draw(Ctx& c, const Vertices& vertices, Indices indices = {}) {
  const uint32_t primitive = Arg32(c, 1);
  // The stride comes from the format again. For a vertex buffer that equals the stored stride, as
  // both follow from the same FVF code.
  GfxOf(c).Draw(primitive, vertices.fvf, HostView<uint8_t>(vertices.address), vertices.count,
                gfx::FvfStride(vertices.fvf), indices.data(),
                static_cast<uint32_t>(indices.size()));
  return kD3D_OK;
}

uint64_t hle_Dev7_DrawPrimitive(Ctx& c) {
  return Draw(c, VerticesInMemory(c));
}
const Export r_DrawPrimitive("IDirect3DDevice7::DrawPrimitive", 6, hle_Dev7_DrawPrimitive);

uint64_t hle_Dev7_DrawIndexedPrimitive(Ctx& c) {
  const Vertices vertices = VerticesInMemory(c);
  // The vertices are read first because the check needs their count.
  return Draw(c, vertices, CheckIndices(c, "DrawIndexedPrimitive", vertices.count));
}
const Export r_DrawIndexedPrimitive("IDirect3DDevice7::DrawIndexedPrimitive", 8,
                                    hle_Dev7_DrawIndexedPrimitive);

uint64_t hle_Dev7_DrawPrimitiveVB(Ctx& c) {
  const std::optional<Vertices> vertices = VerticesInBuffer(c);
  // An object that is no vertex buffer ends the call before the drawing device is reached.
  return vertices ? Draw(c, *vertices) : kD3DERR_INVALIDCALL;
}
const Export r_DrawPrimitiveVB("IDirect3DDevice7::DrawPrimitiveVB", 6, hle_Dev7_DrawPrimitiveVB);

uint64_t hle_Dev7_DrawIndexedPrimitiveVB(Ctx& c) {
  const std::optional<Vertices> vertices = VerticesInBuffer(c);
  if (!vertices) return kD3DERR_INVALIDCALL;
  // The check uses the count after limiting, so it also catches indices that the game's own count
  // would have covered but the buffer does not.
  return Draw(c, *vertices, CheckIndices(c, "DrawIndexedPrimitiveVB", vertices->count));
}
const Export r_DrawIndexedPrimitiveVB("IDirect3DDevice7::DrawIndexedPrimitiveVB", 8,
                                      hle_Dev7_DrawIndexedPrimitiveVB);

// Vertex buffers.

uint32_t VertexBufferVtable() {
  // Slots are called by position, so the order must be that of the interface.
  return com::Vtable("ddraw.dll", "IDirect3DVertexBuffer7",
                     {"QueryInterface", "AddRef", "Release", "Lock", "Unlock", "ProcessVertices",
                      "GetVertexBufferDesc", "Optimize", "ProcessVerticesStrided"});
}

uint64_t hle_D3D7_CreateVertexBuffer(Ctx& c) {
  const auto buffer = std::make_shared<VertexBuffer>();
  buffer->desc = Rd<guest::D3DVERTEXBUFFERDESC>(Arg32(c, 1));
  const uint32_t out = Arg32(c, 2);
  buffer->stride = gfx::FvfStride(buffer->desc.dwFVF);
  // Multiplied in 64 bits: 64 bytes times 67108864 vertices would come out as 0 in 32.
  const uint64_t size = uint64_t{buffer->stride} * buffer->desc.dwNumVertices;
  buffer->mem = static_cast<uint32_t>(HeapAllocProcess(size, true));
  // The buffer is dropped here with mem at 0, which its destructor takes as nothing to free.
  if (!buffer->mem) return Refuse(out, kDDERR_OUTOFMEMORY);
  Wr32(out, com::Publish(buffer, VertexBufferVtable()));
  return kD3D_OK;
}
const Export r_CreateVertexBuffer("IDirect3D7::CreateVertexBuffer", 4, hle_D3D7_CreateVertexBuffer);
const Export r_AddRef("IDirect3DVertexBuffer7::AddRef", 1, hle_AddRef);
const Export r_Release("IDirect3DVertexBuffer7::Release", 1, hle_Release);

uint64_t hle_VB7_Lock(Ctx& c) {
  const VertexBuffer* buffer = com::As<VertexBuffer>(Arg32(c, 0));
  const uint32_t data_out = Arg32(c, 2);
  const uint32_t size_out = Arg32(c, 3);
  if (!buffer) return kD3DERR_INVALIDCALL;
  // The guest gets the buffer's own memory, not a copy. Draws read from the same place, so what it
  // writes needs no transfer on Unlock.
  Wr32(data_out, buffer->mem);
  if (size_out) Wr32(size_out, buffer->stride * buffer->desc.dwNumVertices);
  return kD3D_OK;
}
const Export r_Lock("IDirect3DVertexBuffer7::Lock", 4, hle_VB7_Lock);

// Serves methods that have nothing to do beyond checking the object: Lock made no copy, and
// Optimize leaves the data as it is.
uint64_t hle_VB7_Succeed(Ctx& c) {
  return com::As<VertexBuffer>(Arg32(c, 0)) ? kD3D_OK : kD3DERR_INVALIDCALL;
}
const Export r_Unlock("IDirect3DVertexBuffer7::Unlock", 1, hle_VB7_Succeed);
const Export r_Optimize("IDirect3DVertexBuffer7::Optimize", 3, hle_VB7_Succeed);

uint64_t hle_VB7_GetVertexBufferDesc(Ctx& c) {
  const VertexBuffer* buffer = com::As<VertexBuffer>(Arg32(c, 0));
  if (!buffer) return kD3DERR_INVALIDCALL;
  Wr(Arg32(c, 1), buffer->desc);
  return kD3D_OK;
}
const Export r_GetVertexBufferDesc("IDirect3DVertexBuffer7::GetVertexBufferDesc", 2,
                                   hle_VB7_GetVertexBufferDesc);

}  // namespace

VertexBuffer::~VertexBuffer() {
  // The memory belongs to the buffer object and goes with it, so an address from Lock is good only
  // as long as the buffer lives.
  if (mem) HeapFreeProcess(mem);
}

}  // namespace recomp::ddraw
