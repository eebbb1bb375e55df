/*
 * Answers an image request with a PNG assembled chunk by chunk, without an image library. The
 * prompt alone decides the outcome: a refusal, a wait, a block or a picture. Its checksum gives
 * the colour, so the same prompt gets the same picture.
 */
import { crc32, deflateSync } from 'node:zlib';
import { z } from 'zod';
import { type Call, json, type Reply } from '../service/http/route.ts';
import { googleGemini } from './protocols/google-gemini.ts';

const SIDE = 64;
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

const Request = z.object({
  contents: z.tuple([z.object({ parts: z.tuple([z.object({ text: z.string() })]) })]),
  store: z.literal(false),
});

/**
 * The answer of an image model: a small PNG in a colour taken from the prompt.
 * A prompt with "never answer" in it gets no reply, and one with "forbidden" is blocked.
 */
export async function generateImage({ body, signal }: Call): Promise<Reply> {
  // The tuples take exactly one content with one part; anything else leaves `prompt` undefined and
  // ends in the 400 below.
  const prompt = Request.safeParse(body).data?.contents[0].parts[0].text;
  if (prompt === undefined) return json(googleGemini.errorBody(400, 'One text and `store: false` are expected.'), 400);
  if (prompt.includes('never answer')) await new Promise((hungUp) => signal.addEventListener('abort', hungUp));
  if (prompt.includes('forbidden')) return json({ promptFeedback: { blockReason: 'PROHIBITED_CONTENT' } });
  const inlineData = { mimeType: 'image/png', data: png(crc32(prompt)).toString('base64') };
  return json({
    candidates: [{ finishReason: 'STOP', content: { role: 'model', parts: [{ inlineData }] } }],
    usageMetadata: { promptTokenCount: Math.ceil(prompt.length / 4), candidatesTokenCount: 1290 },
  });
}

function png(colour: number): Buffer {
  // A row is one zero byte for the filter, then 64 pixels of three bytes, 193 in all. A checksum
  // of 0x11223344 loses its first byte and fills the pixels with 22 33 44.
  const row = Buffer.concat([Buffer.alloc(1), Buffer.alloc(SIDE * 3, uint32(colour).subarray(1))]);
  const header = Buffer.concat([uint32(SIDE), uint32(SIDE), Buffer.from([8, 2, 0, 0, 0])]);
  // A Buffer as the fill value is repeated, so this makes 64 equal rows.
  const pixels = deflateSync(Buffer.alloc(row.length * SIDE, row));
  return Buffer.concat([PNG_SIGNATURE, chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND', Buffer.alloc(0))]);
}

function chunk(type: string, data: Buffer): Buffer {
  // A chunk's checksum covers its type and data, but not its length.
  const named = Buffer.concat([Buffer.from(type), data]);
  return Buffer.concat([uint32(data.length), named, uint32(crc32(named))]);
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
