/** One request for one image to Google's Gemini API. */
import { geminiApiOrigin } from '@tarrowind/shared/build-settings.ts';
import { countOrNull, fieldsOf, parseJson } from '@tarrowind/shared/json.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { googleGemini } from '../providers/protocols/google-gemini.ts';
import { postWithRemedies } from '../providers/remedies.ts';
import { type CheckedImage, generationFailure, validateGeneratedImage } from './image-checks.ts';

export interface ImageUsage {
  inputTokens: number | null;
  outputTokens: number | null;
}

export interface GeneratedImage extends CheckedImage {
  usage: ImageUsage;
}

export interface ImageOrder {
  baseUrl: string;
  model: string;
  prompt: string;
  key: string;
  signal: AbortSignal;
}

export const GEMINI_IMAGE_MODELS = [
  'gemini-3.1-flash-lite-image',
  'gemini-3.1-flash-image',
  'gemini-3-pro-image',
  'gemini-2.5-flash-image',
];
export const MAX_OUTPUT_TOKENS = 8192;

const MAX_REPLY_BYTES = 6 * 1024 * 1024;
const MAX_PARTS = 32;
/** Only one image is generated at a time, so a provider that never answers must not be waited for for ever. */
const TIMEOUT_MS = 5 * 60_000;

export function geminiImageUrl(baseUrl: string, model: unknown): string {
  const base = URL.parse(baseUrl)?.href.replace(/\/$/, '');
  const isGoogle = base === `${geminiApiOrigin}/v1` || base === `${geminiApiOrigin}/v1beta`;
  if (!isGoogle || !GEMINI_IMAGE_MODELS.some((known) => known === model)) {
    throw new Error('Choose a supported Gemini image model and its approved Google API destination.');
  }
  return `${base}/models/${model}:generateContent`;
}

export async function requestGeminiImage(order: ImageOrder): Promise<GeneratedImage> {
  try {
    return imageOf(await send(order));
  } catch {
    // No cause: Node's message for a bad header quotes the key.
    throw generationFailure();
  }
}

async function send({ baseUrl, model, prompt, key, signal }: ImageOrder): Promise<unknown> {
  const limited = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
  const request = {
    contents: [{ role: 'user', parts: [{ text: prompt }] }],
    generationConfig: { responseModalities: ['IMAGE'], candidateCount: 1, maxOutputTokens: MAX_OUTPUT_TOKENS },
    store: false,
  };
  const reply = await postWithRemedies(request, googleGemini.remedies, limited, (body) =>
    serviceFetch(geminiImageUrl(baseUrl, model), {
      method: 'POST',
      redirect: 'error',
      signal: limited,
      headers: { 'content-type': 'application/json', ...googleGemini.headers(key) },
      body: JSON.stringify(body),
    }),
  );
  if (!reply.ok || Number(reply.headers.get('content-length')) > MAX_REPLY_BYTES) {
    await reply.body?.cancel();
    throw generationFailure();
  }
  const body = await readBodyUpTo(reply, MAX_REPLY_BYTES);
  if (body.length > MAX_REPLY_BYTES) throw generationFailure();
  return parseJson(body.toString());
}

function imageOf(reply: unknown): GeneratedImage {
  const { promptFeedback, candidates, usageMetadata } = fieldsOf(reply);
  if (fieldsOf(promptFeedback).blockReason || !Array.isArray(candidates) || candidates.length !== 1) {
    throw generationFailure();
  }
  const { finishReason, content } = fieldsOf(candidates[0]);
  const { parts: sent } = fieldsOf(content);
  if (finishReason !== 'STOP' || !Array.isArray(sent) || sent.length > MAX_PARTS) throw generationFailure();
  const parts = sent.map(fieldsOf);
  const images = parts.filter((part) => part.inlineData && part.thought !== true);
  if (images.length !== 1 || parts.some((part) => part.functionCall || part.fileData)) throw generationFailure();
  const { data, mimeType } = fieldsOf(images[0]?.inlineData);
  const { promptTokenCount, candidatesTokenCount } = fieldsOf(usageMetadata);
  const usage = { inputTokens: countOrNull(promptTokenCount), outputTokens: countOrNull(candidatesTokenCount) };
  return { ...validateGeneratedImage(data, mimeType), usage };
}
