/*
 * Starts the manager page by handing its sections to openManager in one list. Each section is
 * imported from its own module, as updates is with its views, load and start, so a new one needs
 * an import and an entry here.
 */
import { account } from '../manager/account/section.ts';
import { connections } from '../manager/connections/section.ts';
import { openManager } from '../manager/frame/open-manager.tsx';
import { help } from '../manager/help/section.ts';
import { home } from '../manager/home/section.ts';
import { memory } from '../manager/memory/section.ts';
import { memorySync } from '../manager/memory-sync/section.ts';
import { projects } from '../manager/projects/section.ts';
import { settings } from '../manager/settings/section.ts';
import { updates } from '../manager/updates/section.ts';
import { pairedDevices } from '../panels/devices/section.ts';
import { agents } from '../panels/section.ts';

openManager([home, connections, settings, updates, account, help, projects, memory, memorySync, agents, pairedDevices]);
