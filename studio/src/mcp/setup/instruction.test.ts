/*
 * Keeps the system instruction for outside agents in step with the code: the tools it names have
 * to exist in the catalogue, apart from a few listed exceptions, and the dialog's commands have to
 * appear in it.
 */
import { expect, test } from 'vitest';
import { loadStudioApis } from '#studio/core-api/loadStudioApis.ts';
import { apiIdToToolName } from '#studio/core-api/toolDescriptors.ts';
import { translate } from '#studio/i18n/language.tsx';
import { MCP_SYSTEM_INSTRUCTION } from './instruction.ts';
import { unifiedCommands } from './texts.ts';

/** The server script's own tool, and the families that the text forbids. */
const OUTSIDE_THE_CATALOGUE = /^vantoro_(studio|agent|transaction)_/;

test('every tool and family of tools that the rules name is offered', async () => {
  const offered = (await loadStudioApis()).getAllDefinitions().map(({ id }) => apiIdToToolName(id));
  // A name ending in '_' is a family and needs at least one tool with that prefix; other names
  // have to match exactly.
  const isOffered = (name: string) =>
    offered.some((tool) => (name.endsWith('_') ? tool.startsWith(name) : tool === name));
  // `\w` stops at '*', so `vantoro_stage_*` is found as 'vantoro_stage_'.
  const named = MCP_SYSTEM_INSTRUCTION.match(/vantoro_\w+/g) ?? [];
  expect(named.filter((name) => !isOffered(name) && !OUTSIDE_THE_CATALOGUE.test(name))).toEqual([]);
});

test('the rules explain every command that the dialog offers', () => {
  const commands = unifiedCommands(translate).map(({ command }) => command.split(' ')[0]!);
  // Looks for the command with its backticks, so a longer command that merely starts the same
  // doesn't count.
  expect(commands.filter((command) => !MCP_SYSTEM_INSTRUCTION.includes(`\`${command}\``))).toEqual([]);
});
