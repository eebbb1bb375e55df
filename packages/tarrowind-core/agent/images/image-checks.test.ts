import { crc32 } from 'node:zlib';
import { expect, test } from 'vitest';
import { validateGeneratedImage } from './image-checks.ts';

const hex = (value: number, bytes: number) => value.toString(16).padStart(bytes * 2, '0');

function chunk(type: string, data = ''): string {
  const named = Buffer.from(type).toString('hex') + data;
  return hex(data.length / 2, 4) + named + hex(crc32(Buffer.from(named, 'hex')), 4);
}

const header = (width = 3, height = 2) => chunk('IHDR', `${hex(width, 4)}${hex(height, 4)}0802000000`);
const [pixels, end] = [chunk('IDAT', '00'), chunk('IEND')];
const png = (...chunks: string[]) => [base64(`89504e470d0a1a0a${chunks.join('')}`), 'image/png'] as const;

const frame = (marker = 'c0', width = 3) => `ff${marker}000b08${hex(2, 2)}${hex(width, 2)}01011100`;
const scan = 'ffda000801010000003f00';
const jpeg = (...segments: string[]) => [base64(`ffd8${segments.join('')}ffd9`), 'image/jpeg'] as const;

function base64(digits: string): string {
  return Buffer.from(digits, 'hex').toString('base64');
}

test.each([
  ['a PNG', png(header(), chunk('tEXt', '41'), pixels, end), 3, 2],
  ['the largest PNG', png(header(4096, 4096), pixels, end), 4096, 4096],
  ['a progressive JPEG with fill bytes', jpeg('ffe000040000', 'ffff', frame('c2'), scan), 3, 2],
])('%s is measured', (_, [data, type], width, height) => {
  expect(validateGeneratedImage(data, type)).toMatchObject({ width, height, mimeType: type });
});

const [sound] = png(header(), pixels, end);

test.each([
  ['a wrong checksum', png(header(), pixels.replace(/.$/, 'f'), end)],
  ['bytes after the end', png(header(), pixels, end, '00')],
  ['no end', png(header(), pixels)],
  ['no pixels', png(header(), chunk('IDAT'), end)],
  ['an animation', png(header(), chunk('acTL', '00'), pixels, end)],
  ['a second header', png(header(), header(), pixels, end)],
  ['a late header', png(pixels, header(), end)],
  ['a chunk longer than the file', png(header(), `ffffffff${pixels.slice(8)}`, end)],
  ['a side too long', png(header(4097), pixels, end)],
  ['a side of nothing', jpeg(frame('c0', 0), scan)],
  ['more than 4 MiB', png(header(), chunk('IDAT', '00'.repeat(4 * 1024 * 1024 - 56)), end)],
  ['a lossless JPEG', jpeg(frame('c3'), scan)],
  ['two frames', jpeg(frame(), frame(), scan)],
  ['no scan', jpeg(frame())],
  ['missing padding', [sound.replace(/=+$/, ''), 'image/png']],
  ['the wrong type', [sound, 'image/jpeg']],
  ['nothing', ['', 'image/jpeg']],
] as const)('an image with %s is refused', (_, [data, type]) => {
  expect(() => validateGeneratedImage(data, type)).toThrow('Image generation needs review');
});
