import type { InjectionKey } from 'vue';
import type { PlaySession } from './playSession.ts';

/** Gives official views the whole session, which extensions can't reach. A preview without a story has none. */
export const playSessionKey: InjectionKey<PlaySession> = Symbol('play session');
