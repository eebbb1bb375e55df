import { expect, test } from 'vitest';
import { readProductSources, type Sources } from './testing/sources.ts';

/** Two records of this name, and why both keep it. */
const MAY_BE_SHARED = {
  DeviceEnvelope: 'One sealed message: as the service carries it, and as the device that it is for opens it.',
};

/** A record's type, its schema or its class. What a file keeps to itself may have any name. */
const RECORD = /^export (?:(?:abstract )?class|const|interface|type) ([A-Z]\w*[a-z]\w*)/gm;

function sharedNames(sources: Sources): Record<string, string[]> {
  const places: Record<string, string[]> = {};
  for (const [path, text] of Object.entries(sources)) {
    const names = new Set([...text.matchAll(RECORD)].map(([, name = '']) => name));
    for (const name of names) places[name] = [...(places[name] ?? []), path];
  }
  return Object.fromEntries(Object.entries(places).filter(([, paths]) => paths.length > 1));
}

test('a record has a name of its own', () => {
  // The stand-ins call things as those do whom they stand in for.
  const ours = Object.entries(readProductSources()).filter(([path]) => !path.startsWith('stand-ins/'));
  const shared = sharedNames(Object.fromEntries(ours));
  expect(Object.keys(shared)).toEqual(expect.arrayContaining(Object.keys(MAY_BE_SHARED)));
  for (const name of Object.keys(MAY_BE_SHARED)) delete shared[name];
  expect(shared).toEqual({});
});

test('finds a name that two files export, whatever declares it', () => {
  const shared = sharedNames({
    'a.ts': 'export const Order = z.object({});\nexport type Order = z.output<typeof Order>;\nexport interface Lone {}',
    'b.ts': 'export abstract class Order {}\ninterface Lone {}\nexport const LIMIT = 1;',
    'c.ts': 'export const LIMIT = 2;\nexport const order = 1;\nexport function Lone() {}',
  });
  expect(shared).toEqual({ Order: ['a.ts', 'b.ts'] });
});
