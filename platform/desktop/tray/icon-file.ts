/** A tray bitmap as the picture files that macOS and Windows take. */
import { crc32, deflateSync } from 'node:zlib';
import type { TrayBitmap } from '../desktop-platform.ts';

const PNG_SIGNATURE = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
/** Eight bits a channel, with colour and alpha; the usual compression and filters; not interlaced. */
const PNG_PIXEL_FORMAT = Buffer.of(8, 6, 0, 0, 0);
const POINTS_AN_INCH = 72;
const METRES_AN_INCH = 0.0254;

/** The bitmap centred on a square, since Windows stretches an icon to one. Its density tells macOS how large to draw it. */
export function toPng({ width, height, scaleFactor, pixels }: TrayBitmap): Buffer {
  const side = Math.max(width, height);
  const [left, top] = [(side - width) >> 1, (side - height) >> 1];
  // Each row begins with a byte that names its filter; zero is none.
  const rowLength = 1 + side * 4;
  const rows = Buffer.alloc(side * rowLength);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const [blue = 0, green = 0, red = 0, alpha = 0] = pixels.subarray((y * width + x) * 4);
      rows.set([red, green, blue, alpha], (top + y) * rowLength + 1 + (left + x) * 4);
    }
  }
  const header = Buffer.concat([bigEndian(side), bigEndian(side), PNG_PIXEL_FORMAT]);
  const pixelsAMetre = bigEndian(Math.round((scaleFactor * POINTS_AN_INCH) / METRES_AN_INCH));
  const density = Buffer.concat([pixelsAMetre, pixelsAMetre, Buffer.of(1)]);
  const chunks = [
    chunk('IHDR', header),
    chunk('pHYs', density),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ];
  return Buffer.concat([PNG_SIGNATURE, ...chunks]);
}

/** A Windows icon file that holds the one PNG. */
export function toIco(bitmap: TrayBitmap): Buffer {
  const png = toPng(bitmap);
  const side = Math.max(bitmap.width, bitmap.height);
  const fileHeader = Buffer.of(0, 0, 1, 0, 1, 0);
  // Width, height, no palette, one plane, 32 bits a pixel; then the picture's length and place.
  const entry = Buffer.concat([Buffer.of(side, side, 0, 0, 1, 0, 32, 0)], 16);
  entry.writeUInt32LE(png.length, 8);
  entry.writeUInt32LE(fileHeader.length + entry.length, 12);
  return Buffer.concat([fileHeader, entry, png]);
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  return Buffer.concat([bigEndian(data.length), body, bigEndian(crc32(body))]);
}

function bigEndian(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
