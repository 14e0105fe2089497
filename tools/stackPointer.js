/** Under this name the engine finds it (engine/pdf/mupdfWasm.ts). */
const STACK_POINTER = 'stackPointer';

const EXPORTS = 7;
const GLOBAL = 3;

/**
 * Compiled code (WebAssembly) that also exports its first global variable, which by the compilers' convention tells
 * where its stack goes on.
 * @param {Uint8Array} code
 */
export function withStackPointer(code) {
  for (let at = 8; at < code.length; ) {
    const section = readNumber(code, at + 1);
    const end = section.end + section.value;
    if (code[at] === EXPORTS) {
      const count = readNumber(code, section.end);
      const added = [STACK_POINTER.length, ...Buffer.from(STACK_POINTER), GLOBAL, 0];
      const content = Buffer.concat([
        Buffer.from([...writeNumber(count.value + 1), ...added]),
        code.subarray(count.end, end),
      ]);
      const head = Buffer.from([EXPORTS, ...writeNumber(content.length)]);
      return Buffer.concat([code.subarray(0, at), head, content, code.subarray(end)]);
    }
    at = end;
  }
  return code;
}

/**
 * Seven bits a byte, the lowest first; the eighth says that more follow.
 * @param {Uint8Array} code @param {number} start
 */
function readNumber(code, start) {
  let value = 0;
  let end = start;
  for (let shift = 0; ; shift += 7) {
    const byte = code[end++] ?? 0;
    value |= (byte & 127) << shift;
    if (byte < 128) return { value, end };
  }
}

/** @param {number} value @returns {number[]} */
function writeNumber(value) {
  return value < 128 ? [value] : [(value & 127) | 128, ...writeNumber(value >> 7)];
}
