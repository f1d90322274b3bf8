"""Cycles that blocks of AArch64 instructions take on the cores of phones, with all data in the L1 cache.

llvm-mca models the cores that reorder instructions. Those that issue in order are modelled here: llvm-mca makes their
instructions complete in order too, so that a load waits for the multiply-add before it.
"""
import re
import subprocess

REORDERING = {"A57": "cortex-a57", "A76": "neoverse-n1"}  # the same pipeline; LLVM takes "cortex-a76" for a Cortex-A57
IN_ORDER = ("A53", "A55")


def run(*command, text):
    return subprocess.run(command, input=text, capture_output=True, text=True, check=True).stdout


def disassemble(blocks):
    """Blocks of (mnemonic, operands) for blocks of instruction words in hexadecimal."""
    words = [int(word, 16).to_bytes(4, "little") for block in blocks for word in block]
    code = "\n".join(" ".join(f"0x{byte:02x}" for byte in word) for word in words)
    listing = run("llvm-mc-19", "--disassemble", "--triple=aarch64", "--mattr=+v8.2a", text=code)
    lines = [line.strip().partition("\t") for line in listing.splitlines() if line != "\t.text"]
    assert len(lines) == len(words)
    instructions = iter((mnemonic, operands) for mnemonic, _, operands in lines)
    return [[next(instructions) for _ in block] for block in blocks]


def cycles(blocks, core):
    """For each block the mean cycles of a run, when it runs again and again."""
    if core in IN_ORDER:
        return [InOrder(core).cycles(block) for block in blocks]
    text = ""
    for number, block in enumerate(blocks):
        body = "\n".join(" ".join(instruction) for instruction in block)
        text += f"# LLVM-MCA-BEGIN {number}\n{body}\n# LLVM-MCA-END\n"
    passes = 100
    report = run("llvm-mca-19", "--mtriple=aarch64", f"--mcpu={REORDERING[core]}", "--mattr=+v8.2a",
                 f"--iterations={passes}", "--skip-unsupported-instructions=any", text=text)
    found = dict(re.findall(r"Code Region - (\d+)\n.*?Total Cycles:\s+(\d+)", report, re.S))
    return [int(found[str(number)]) / passes if str(number) in found else len(block)
            for number, block in enumerate(blocks)]


class InOrder:
    """Issues at most two instructions a cycle: two 64-bit vector slots, one port for memory, and one for branches.

    The rules come from published measurements. On both cores an operation on four lanes takes both slots and has to
    come first in its cycle, and a 128-bit load blocks two cycles. On the A53 a 64-bit vector load or an insert takes a
    slot, so neither pairs with four lanes, and a vector load waits while a multiply-add of four cycles before enters
    the adder. On the A55 they do pair, and integer loads take two cycles in place of three.
    """

    def __init__(self, core):
        self.a53 = core == "A53"

    def cycles(self, block):
        first, last = 20, 60
        ends = list(self.issue(block, last))
        return (ends[last - 1] - ends[first - 1]) / (last - first)

    def needs(self, mnemonic, operands):
        """(vector slots, memory port, cycles that it blocks alone, latency of each result)"""
        vector = re.match(r"\{?\s*[vqds]\d", operands)
        memory = mnemonic.startswith(("ld", "st", "prfm"))
        listed = operands.split("[")[0] if memory else operands
        wide = re.search(r"\.(4s|2d|8h|16b)|\bq\d", listed)
        count = max(1, len(re.findall(r"\b[vqdsxw]\d+", listed)))
        if mnemonic.startswith("prfm"):
            return 0, 1, 0, [1]
        if mnemonic.startswith("ld"):
            if wide:
                return 0, 1, 2 * count, [4 + 2 * i for i in range(count)]
            first = 3 if vector or self.a53 else 2
            alone = count if count > 1 else int("}[" in operands)
            return int(bool(vector) and self.a53), 1, alone, [first + i for i in range(count)]
        if mnemonic.startswith("st"):
            slots = 2 if wide else int(bool(vector))
            return slots if self.a53 else 0, 1, count if count > 1 else 0, []
        if vector and re.search(r"\b[xw](\d+|zr)$", operands):  # from a general register
            return int(self.a53), 0, 0, [2]
        if vector:
            return 2 if wide else 1, 0, 0, [4]
        return 2 if re.search(r"\b[vds]\d", operands) else 0, 0, 0, [1]

    def issue(self, block, passes):
        """The first free cycle behind each pass."""
        ready, written, adder = {}, {}, set()  # by register: when its value is there, when its instruction issued
        now = issued = slots = port = branches = 0
        for _ in range(passes):
            for mnemonic, operands in block:
                vector_slots, needs_port, alone, latencies = self.needs(mnemonic, operands)
                registers = [("v" if r[0] in "vqds" else "x") + r[1:] for r in re.findall(r"\b[vqdsxw]\d+", operands)]
                branch = bool(re.match(r"b$|b\.|[ct]bn?z", mnemonic))
                silent = branch or mnemonic.startswith(("st", "prfm", "cmp", "tst", "nop"))
                results = 0 if silent else len(latencies)
                multiply_add = mnemonic in ("fmla", "fmls")
                sources = registers if multiply_add else registers[results:]
                start = max([ready.get(register, 0) for register in sources], default=0)
                keeps_rest = results and ("}[" in operands or "[" in operands.split(",")[0])  # writes one lane
                if keeps_rest:
                    start = max(start, written.get(registers[0], -1) + 1)

                def fits():
                    return (now >= start and issued < (1 if alone or vector_slots == 2 else 2)
                            and slots + vector_slots <= 2 and port + needs_port <= 1 and branches + branch <= 1
                            and not (self.a53 and needs_port and vector_slots == 1 and now - 4 in adder))

                while not fits():
                    now, issued, slots, port, branches = now + 1, 0, 0, 0, 0
                issued, slots, port, branches = issued + 1, slots + vector_slots, port + needs_port, branches + branch
                if multiply_add:
                    adder.add(now)
                for register, latency in zip(registers[:results], latencies):
                    ready[register] = max(now + latency, ready.get(register, 0) if keeps_rest else 0)
                    written[register] = now
                if moved := re.search(r"\[x(\d+)(\], |.*\]!)", operands):  # the address register
                    ready["x" + moved[1]] = now + 1
                if alone:
                    now, issued, slots, port, branches = now + alone, 0, 0, 0, 0
            yield now + (issued > 0)
