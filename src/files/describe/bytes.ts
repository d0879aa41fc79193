// Readers for binary headers. None of them throws: bytes beyond the end are left out.

export type Bytes = Uint8Array<ArrayBuffer>

export const readUintBE = (bytes: Bytes, offset: number, length: number): number =>
  bytes.subarray(offset, offset + length).reduce((value, byte) => value * 256 + byte, 0)

export const readUintLE = (bytes: Bytes, offset: number, length: number): number =>
  bytes.subarray(offset, offset + length).reduceRight((value, byte) => value * 256 + byte, 0)

/** Reads a short identifier, such as a chunk type, with one character for each byte. */
export const readAsciiCode = (bytes: Bytes, offset: number, length = 4): string =>
  String.fromCharCode(...bytes.subarray(offset, offset + length))

export const hasAsciiCode = (bytes: Bytes, offset: number, code: string): boolean =>
  readAsciiCode(bytes, offset, code.length) === code
