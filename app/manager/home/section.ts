/*
 * Registers Home as the only view of its section, under "dashboard".
 */
import type { Section } from '../frame/section.ts';
import { Home } from './Home.tsx';

export const home: Section = { views: [{ key: 'dashboard', Screen: Home }] };
