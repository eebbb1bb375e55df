import { isRecord, textsOf } from '../json.ts';
import { keptInside } from '../text/enclosing-elements.ts';

/** Gives a value of its type for anything: what is sound stays as it is, the rest becomes a neutral value. */
export type Reader<T> = (value: unknown) => T;

/** Whatever others wrote is read through this. */
export const text: Reader<string> = (value) =>
  typeof value === 'string' ? keptInside(value) : typeof value === 'number' ? String(value) : '';

/** What nobody renders may be anything. */
export const asGiven: Reader<unknown> = (value) => value;

export const number: Reader<number> = (value) => (typeof value === 'number' ? value : 0);

export const flag: Reader<boolean> = (value) => value === true;

export const texts: Reader<string[]> = (value) => textsOf(value).map(keptInside);

export const optionalText: Reader<string | undefined> = (value) => (value == null ? undefined : text(value));

export const optionalNumber: Reader<number | undefined> = (value) => (typeof value === 'number' ? value : undefined);

export function optional<T>(read: Reader<T>): Reader<T | undefined> {
  return (value) => (value == null ? undefined : read(value));
}

export function nullable<T>(read: Reader<T>): Reader<T | null> {
  return (value) => (value === null ? null : read(value));
}

/** Reads a record that may be missing; anything that is no record counts as missing. */
export function ifRecord<T>(read: Reader<T>): Reader<T | undefined> {
  return (value) => (isRecord(value) ? read(value) : undefined);
}

/** As `ifRecord`, for a member that is null in place of missing. */
export function orNull<T>(read: Reader<T>): Reader<T | null> {
  return (value) => (isRecord(value) ? read(value) : null);
}

/** Reads a list of records, skipping entries that are none. */
export function records<T>(read: Reader<T>): Reader<T[]> {
  return (value) => (Array.isArray(value) ? value.filter(isRecord).map(read) : []);
}

/** Reads the named fields of a record into a copy; all others pass unchanged. Those of a second table may be missing. */
export function record<Needed>(needed: { [Key in keyof Needed]: Reader<Needed[Key]> }): Reader<Needed>;
export function record<Needed, Optional>(
  needed: { [Key in keyof Needed]: Reader<Needed[Key]> },
  optional: { [Key in keyof Optional]: Reader<Optional[Key] | undefined> },
): Reader<Needed & Partial<Optional>>;
export function record(needed: object, optional?: object): Reader<unknown> {
  const readers = Object.entries<Reader<unknown>>({ ...needed, ...optional });
  return (value) => {
    const copy = isRecord(value) ? { ...value } : {};
    for (const [key, read] of readers) {
      const given = copy[key];
      const sound = read(given);
      if (sound === given) continue;
      if (sound === undefined) delete copy[key];
      else copy[key] = sound;
    }
    return copy;
  };
}
