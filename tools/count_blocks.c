// A plugin for qemu-aarch64 (Debian 12's, plugin interface 1) that tells how often each block of instructions runs
// between the marks of measured.h. At the second mark it writes a line for each: address, runs, the instruction words.
// One thread only: the counters are plain adds.
#include <inttypes.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

// The part of the plugin interface that is used here.
struct qemu_plugin_tb;
struct qemu_plugin_insn;
extern size_t qemu_plugin_tb_n_insns(const struct qemu_plugin_tb*);
extern uint64_t qemu_plugin_tb_vaddr(const struct qemu_plugin_tb*);
extern struct qemu_plugin_insn* qemu_plugin_tb_get_insn(const struct qemu_plugin_tb*, size_t);
extern const void* qemu_plugin_insn_data(const struct qemu_plugin_insn*);
extern void qemu_plugin_register_vcpu_tb_trans_cb(uint64_t, void (*)(uint64_t, struct qemu_plugin_tb*));
extern void qemu_plugin_register_vcpu_tb_exec_inline(struct qemu_plugin_tb*, int, void*, uint64_t);
extern void qemu_plugin_register_vcpu_insn_exec_cb(struct qemu_plugin_insn*, void (*)(unsigned, void*), int, void*);
int qemu_plugin_version = 1;

enum { kInlineAdd = 0, kNoRegisters = 0 };
enum { kFirstMark = 0xd5032e1f, kSecondMark = 0xd5032e3f };

struct Block {
  struct Block* next;
  uint64_t address, runs;
  size_t size;
  uint32_t words[];
};
static struct Block* blocks;
static FILE* out;

static void OnFirstMark(unsigned cpu, void* unused) {
  for (struct Block* block = blocks; block; block = block->next) block->runs = 0;
}

static void OnSecondMark(unsigned cpu, void* unused) {
  for (const struct Block* block = blocks; block; block = block->next) {
    if (!block->runs) continue;
    fprintf(out, "%" PRIu64 " %" PRIu64, block->address, block->runs);
    for (size_t i = 0; i < block->size; ++i) fprintf(out, " %08" PRIx32, block->words[i]);
    fputc('\n', out);
  }
  fclose(out);
}

static void OnTranslate(uint64_t id, struct qemu_plugin_tb* code) {
  const size_t size = qemu_plugin_tb_n_insns(code);
  struct Block* block = calloc(1, sizeof *block + size * sizeof *block->words);  // kept until the end
  if (!block) abort();
  block->address = qemu_plugin_tb_vaddr(code);
  block->size = size;
  for (size_t i = 0; i < size; ++i) {
    struct qemu_plugin_insn* instruction = qemu_plugin_tb_get_insn(code, i);
    memcpy(&block->words[i], qemu_plugin_insn_data(instruction), sizeof *block->words);
    if (block->words[i] == kFirstMark)
      qemu_plugin_register_vcpu_insn_exec_cb(instruction, OnFirstMark, kNoRegisters, NULL);
    if (block->words[i] == kSecondMark)
      qemu_plugin_register_vcpu_insn_exec_cb(instruction, OnSecondMark, kNoRegisters, NULL);
  }
  qemu_plugin_register_vcpu_tb_exec_inline(code, kInlineAdd, &block->runs, 1);
  block->next = blocks;
  blocks = block;
}

// One option: out=FILE.
int qemu_plugin_install(uint64_t id, const void* info, int argc, char** argv) {
  out = argc == 1 ? fopen(argv[0] + strlen("out="), "w") : NULL;
  if (!out) return 1;
  qemu_plugin_register_vcpu_tb_trans_cb(id, OnTranslate);
  return 0;
}
