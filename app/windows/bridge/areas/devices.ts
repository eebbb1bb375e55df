/*
 * Builds the device members from the core's request table, so their names and argument order come
 * from `deviceRequests`.
 */
import { deviceRequests } from '@tarrowind/core/devices/requests/request-names.ts';
import type { DeviceTable } from '@tarrowind/core/devices/requests/table.ts';
import { area, asksOf } from '../define.ts';

export const devices = area('devices', asksOf<DeviceTable, typeof deviceRequests>(deviceRequests));
