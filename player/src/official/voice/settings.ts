/*
 * Turns the loosely typed configuration of a voice input into settings with a value in every
 * field. Values of the wrong type or outside the known choices fall back instead of throwing.
 */
import { type OptionIntents, resolveLeadThreshold } from '#core';
import { isPlainObject } from '#schema';
import { say } from '../../shell/texts.ts';

/**
 * The first known value is also the default: a `mode` of 'speech' or undefined becomes 'both'.
 */
const oneOf = <T extends string>(value: unknown, ...known: [T, ...T[]]): T =>
  known.find((one) => one === value) ?? known[0];
/**
 * Anything but a string becomes empty, which lets `||` put in the default placeholder.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Reads the settings of a voice input. Those that its binding lacks get defaults. */
export const readVoiceSettings = (config: Readonly<Record<string, unknown>>) => ({
  mode: oneOf(config.mode, 'both', 'voice', 'text'),
  align: oneOf(config.align, 'right', 'left', 'center'),
  freezeMode: oneOf(config.freezeMode, 'smart', 'freeze', 'none'),
  hasButtons: config.hideDefaultFab !== true,
  mergeOptions: config.mergeOptions !== false,
  placeholder: textOf(config.placeholder) || say('voice.placeholder'),
  hints: (isPlainObject(config.optionIntents) ? config.optionIntents : {}) as OptionIntents,
  threshold: resolveLeadThreshold(config.leadMargin),
  fallbackOptionId: textOf(config.fallbackOptionId),
});

export type VoiceSettings = ReturnType<typeof readVoiceSettings>;
