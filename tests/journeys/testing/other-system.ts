/** Loaded before the app (`node --import`), tells it that it runs on the system in `PRETENDED_PLATFORM`. */
const { PRETENDED_PLATFORM } = process.env;
// What it starts runs on the real one.
delete process.env.PRETENDED_PLATFORM;
if (PRETENDED_PLATFORM) Object.defineProperty(process, 'platform', { value: PRETENDED_PLATFORM });
