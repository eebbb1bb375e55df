/** The user types their password at the sign-in address, so the app opens none but its own tenant's. */
import { serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { refuse } from './refusal.ts';

export function signInTenantHost(env: NodeJS.ProcessEnv): string {
  const host = (env.VEXTAL_AUTH0_DOMAIN || serviceHosts.tenant).trim().toLowerCase().replace(/\.$/, '');
  if (/^[a-z0-9.-]+$/.test(host) && !host.includes('..')) return host;
  return refuse('VEXTAL_AUTH0_DOMAIN must be a hostname without a scheme or path.');
}

/** Returns the address as it was understood here, so that no other parser can read another host into it. */
export function assertSignInUrl(address: string, tenantHost: string): string {
  const url = URL.parse(address);
  if (!url) return refuse('Vextal returned an invalid browser sign-in address.');
  if (url.protocol !== 'https:' || url.host !== tenantHost || url.username || url.password) {
    refuse('Vextal browser sign-in returned an unexpected secure address.');
  }
  return url.href;
}
