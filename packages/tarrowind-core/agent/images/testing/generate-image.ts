/** Approves a prepared operation in a process that a test can kill: `node generate-image.ts <project> <request>`. */
import { ImageOperations } from '../image-operations.ts';
import { imageContext } from './image-context.ts';

const [project, request] = process.argv.slice(2).map((text) => JSON.parse(text));
const images = new ImageOperations({ assertOwnership() {}, context: async (cwd) => imageContext(cwd, project) });
await images.generate(request);
