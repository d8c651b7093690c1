# A program with an instruction that the translator does not know.
  .intel_syntax noprefix
  .text
  .def _start; .scl 2; .type 32; .endef
  .globl _start
_start:
  rdpmc
  ret
