// Calls `ready` on the bridge, for which `openSample` waits.
await globalThis.sample.ready();
