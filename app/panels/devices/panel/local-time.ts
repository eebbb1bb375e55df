/** For what lasts minutes. */
export const localTime = (time: string | number) => new Date(time).toLocaleTimeString();

export const localDateTime = (time: string | number) => new Date(time).toLocaleString();
