/**
 * Starts a module worker and hands its message, or 'not started', to `ask`.
 */
const worker = new Worker('worker.js', { type: 'module' });
worker.onmessage = ({ data }) => sample.ask(data);
worker.onerror = () => sample.ask('not started');
sample.ready();
