import type { Shell } from '../../shell.ts';

/** For a change that the tray tells of, which would else show the old state until its next round. */
export async function thenRefreshTray<Answer>(shell: Shell, change: Promise<Answer>): Promise<Answer> {
  const answer = await change;
  shell.tray?.refreshInBackground();
  return answer;
}
