// A library of Windows 10 that Debian's Wine 8 lacks: modules written in Rust (sharp, the key store, the bundler of the
// tests) take their random numbers from it. It holds no code, only a name that leads to the function of the same form in
// another library.
export const RANDOM_LIBRARY = 'bcryptprimitives.dll';
const NAMES = { library: RANDOM_LIBRARY, function: 'ProcessPrng', target: 'advapi32.SystemFunction036' };

const FILE_PART = 0x200;
const MEMORY_PART = 0x1000;
const DLL_FOR_64_BIT = { machine: 0x8664, characteristics: 0x2022, magic: 0x20b };

/** @returns {Buffer} the content of the library */
export function randomLibrary() {
  const file = Buffer.alloc(2 * FILE_PART);
  file.write('MZ');
  const header = 0x40;
  file.writeUInt32LE(header, 0x3c);
  file.write('PE', header);
  file.writeUInt16LE(DLL_FOR_64_BIT.machine, header + 4);
  file.writeUInt16LE(1, header + 6); // sections
  file.writeUInt16LE(240, header + 20); // size of what follows, up to the sections
  file.writeUInt16LE(DLL_FOR_64_BIT.characteristics, header + 22);

  const options = header + 24;
  file.writeUInt16LE(DLL_FOR_64_BIT.magic, options);
  file.writeBigUInt64LE(0x180000000n, options + 24); // preferred address
  file.writeUInt32LE(MEMORY_PART, options + 32);
  file.writeUInt32LE(FILE_PART, options + 36);
  file.writeUInt16LE(6, options + 40); // system version
  file.writeUInt16LE(6, options + 48);
  file.writeUInt32LE(2 * MEMORY_PART, options + 56); // size in memory
  file.writeUInt32LE(FILE_PART, options + 60); // size of the headers
  file.writeUInt16LE(3, options + 68); // console
  file.writeUInt32LE(16, options + 108); // directories, of which the first tells the exported names
  file.writeUInt32LE(MEMORY_PART, options + 112);
  file.writeUInt32LE(FILE_PART, options + 116);

  const section = options + 240;
  file.write('.edata', section);
  file.writeUInt32LE(FILE_PART, section + 8);
  file.writeUInt32LE(MEMORY_PART, section + 12);
  file.writeUInt32LE(FILE_PART, section + 16);
  file.writeUInt32LE(FILE_PART, section + 20);
  file.writeUInt32LE(0x40000040, section + 36); // data, read only

  writeExports(file.subarray(FILE_PART));
  return file;
}

/** @param {Buffer} part */
function writeExports(part) {
  const at = { addresses: 40, names: 44, ordinals: 48, library: 64, function: 96, target: 128 };
  for (const name of /** @type {const} */ (['library', 'function', 'target'])) part.write(NAMES[name], at[name]);
  part.writeUInt32LE(MEMORY_PART + at.library, 12);
  part.writeUInt32LE(1, 16); // first ordinal
  part.writeUInt32LE(1, 20); // functions
  part.writeUInt32LE(1, 24); // names
  part.writeUInt32LE(MEMORY_PART + at.addresses, 28);
  part.writeUInt32LE(MEMORY_PART + at.names, 32);
  part.writeUInt32LE(MEMORY_PART + at.ordinals, 36);
  part.writeUInt32LE(MEMORY_PART + at.target, at.addresses); // A text within the exports leads on to another library.
  part.writeUInt32LE(MEMORY_PART + at.function, at.names);
}
