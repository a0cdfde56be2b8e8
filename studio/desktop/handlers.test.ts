/*
 * Compares the channels declared in `BRIDGE` with those registered on a fake runtime. The sets
 * must be equal, so a missing handler fails the test just as an undeclared one does.
 */
import { expect, test, vi } from 'vitest';
import { BRIDGE } from './bridge/channels.ts';
import type { Member, Members } from './bridge/members.ts';
import { registerHandlers } from './handlers.ts';
import { folderWith } from './project/testFolder.ts';
import { fakeRuntime } from './runtime/fakeRuntime.ts';
import { createStudio } from './studio.ts';

/**
 * A member has a string as its `kind`; anything else is a group, whose members are collected in
 * turn.
 */
const flat = (members: Members): Member[] =>
  Object.values(members).flatMap((member) => (typeof member.kind === 'string' ? [member] : flat(member)));

const channelsOf = (kind: 'call' | 'post'): Set<string> =>
  new Set(flat(BRIDGE).flatMap((member) => (member.kind === kind ? [member.channel] : [])));

/** Replies, which are listened for only while a page owes one. */
const REPLIES = ['project:flush-ack', 'ext-debug:story-changed'];

test('all that a page can ask or tell has its handler, and no handler is out of reach', async () => {
  const runtime = fakeRuntime({ userDataFolder: await folderWith({}) });
  // The spy is set before the studio is created, so listeners added during its creation count too.
  const listen = vi.spyOn(runtime.channels, 'listen');
  const studio = createStudio(runtime, undefined);
  registerHandlers(studio);
  await studio.perfLog.prepare();

  expect(new Set(runtime.channelNames)).toEqual(channelsOf('call'));
  expect(new Set([...listen.mock.calls.map(([channel]) => channel), ...REPLIES])).toEqual(channelsOf('post'));
});
