/** What a colour says. Words or an icon always say it too. `data-tone` on any element sets `--tone` and `--tone-wash`. */
export type Tone = 'ok' | 'info' | 'muted' | 'warn' | 'danger' | 'private' | 'accent';
