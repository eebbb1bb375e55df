import type { Section } from '../frame/section.ts';
import { Help } from './Help.tsx';
import { helpErrors } from './help-state.ts';

export const help: Section = { views: [{ key: 'help', Screen: Help, linkErrors: helpErrors }] };
