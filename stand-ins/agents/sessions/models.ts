/** The models that each stand-in offers; the first is its usual one. */
export const MODELS = [
  { id: 'stand-in-small', label: 'Stand-in, small', efforts: [] },
  { id: 'stand-in-large', label: 'Stand-in, large', efforts: ['low', 'medium', 'high'] },
] as const;

export const tokensOf = (text: string) => Math.ceil(Buffer.byteLength(text) / 4);
