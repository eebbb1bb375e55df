/*
 * Registers the help view together with its link errors, and gives startRemovalDialog as the
 * section's start step.
 */
import type { Section } from '../frame/section.ts';
import { Help } from './Help.tsx';
import { helpErrors } from './help-state.ts';
import { startRemovalDialog } from './removal/RemovalDialog.tsx';

export const help: Section = {
  views: [{ key: 'help', Screen: Help, linkErrors: helpErrors }],
  start: startRemovalDialog,
};
