/** Which release these programs are part of. The publisher writes the values into each copy that it bundles. */
export const release = { host: '@host@', version: '@version@' };
