import type { InjectionKey } from 'vue';
import type { PlaySession } from './playSession.ts';

/** For official views that reach deeper than extensions may. A preview without a story has none. */
export const playSessionKey: InjectionKey<PlaySession> = Symbol('play session');
