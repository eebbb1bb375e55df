/** Whether what a model sent is one still PNG or JPEG of a bearable size. Nothing is decoded, only walked. */
import { crc32 } from 'node:zlib';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';

interface Size {
  width: number;
  height: number;
}

export interface ImageFacts extends Size {
  mimeType: 'image/png' | 'image/jpeg';
  byteSize: number;
  sha256: string;
}

export interface CheckedImage extends ImageFacts {
  /** In base64. */
  data: string;
}

const MAX_BYTES = 4 * 1024 * 1024;
const MAX_BASE64_LENGTH = Math.ceil(MAX_BYTES / 3) * 4;
const MAX_SIDE = 4096;

const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
/** Length, type and checksum. */
const CHUNK_FRAME = 12;

const START_OF_IMAGE = 0xffd8;
const END_OF_IMAGE = 0xffd9;
const START_OF_SCAN = 0xffda;
const START_OF_FRAME = [0xffc0, 0xffc1, 0xffc2];

/** One sentence for every way in which a generation fails, so that nothing of the provider's reply gets out. */
export function generationFailure(): Error {
  return new Error('Image generation needs review; the provider may have received the request.');
}

export function validateGeneratedImage(data: unknown, mimeType: unknown): CheckedImage {
  const isKnownType = mimeType === 'image/png' || mimeType === 'image/jpeg';
  if (!isKnownType || typeof data !== 'string' || data.length > MAX_BASE64_LENGTH) throw generationFailure();
  const bytes = Buffer.from(data, 'base64');
  // Node's decoder skips what it does not understand; only canonical base64 comes out the same again.
  if (bytes.length > MAX_BYTES || bytes.toString('base64') !== data) throw generationFailure();
  const size = mimeType === 'image/png' ? pngSize(bytes) : jpegSize(bytes);
  if (!size || [size.width, size.height].some((side) => side < 1 || side > MAX_SIDE)) throw generationFailure();
  return { data, mimeType, byteSize: bytes.length, sha256: sha256Hex(bytes), ...size };
}

function pngSize(bytes: Buffer): Size | undefined {
  if (!bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) return undefined;
  let size: Size | undefined;
  let hasPixels = false;
  for (let at = PNG_SIGNATURE.length; bytes.length - at >= CHUNK_FRAME; ) {
    const length = bytes.readUInt32BE(at);
    const end = at + CHUNK_FRAME + length;
    const type = bytes.toString('latin1', at + 4, at + 8);
    if (end > bytes.length || !/^[A-Za-z]{4}$/.test(type) || type === 'acTL') return undefined;
    if (crc32(bytes.subarray(at + 4, end - 4)) !== bytes.readUInt32BE(end - 4)) return undefined;
    if (size ? type === 'IHDR' : type !== 'IHDR' || length !== 13) return undefined;
    size ??= { width: bytes.readUInt32BE(at + 8), height: bytes.readUInt32BE(at + 12) };
    hasPixels ||= type === 'IDAT' && length > 0;
    if (type === 'IEND') return hasPixels && length === 0 && end === bytes.length ? size : undefined;
    at = end;
  }
  return undefined;
}

function jpegSize(bytes: Buffer): Size | undefined {
  if (bytes.length < 4 || bytes.readUInt16BE(0) !== START_OF_IMAGE) return undefined;
  if (bytes.readUInt16BE(bytes.length - 2) !== END_OF_IMAGE) return undefined;
  let size: Size | undefined;
  for (let at = 2; bytes.length - at > 4 && bytes[at] === 0xff; ) {
    const marker = bytes.readUInt16BE(at);
    if (marker === 0xffff) {
      at++;
      continue;
    }
    const length = bytes.readUInt16BE(at + 2);
    const end = at + 2 + length;
    if (marker === END_OF_IMAGE || length < 2 || end > bytes.length) return undefined;
    if (marker === START_OF_SCAN) return size;
    if (START_OF_FRAME.includes(marker)) {
      if (size || length < 8) return undefined;
      size = { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
    }
    at = end;
  }
  return undefined;
}
