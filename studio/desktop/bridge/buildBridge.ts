import { BRIDGE } from './channels.ts';
import type { Member, Members } from './members.ts';

/** How the page's object reaches the main process. */
export interface Transport {
  constants: Record<string, unknown>;
  call(channel: string, args: unknown[]): Promise<unknown>;
  post(channel: string, value: unknown): void;
  on(channel: string, listener: (...payload: unknown[]) => void): () => void;
  pathsOf(files: unknown[]): string[];
}

/** Builds the page's object from a table. Pages get this function as source text, so it may use no outer names. */
function buildBridge(table: Members, transport: Transport): object {
  const build = (members: Members): object =>
    Object.freeze(
      Object.fromEntries(
        Object.entries(members).map(([name, member]) => [
          name,
          typeof member.kind === 'string' ? buildMember(member) : build(member),
        ]),
      ),
    );
  const buildMember = (member: Member): unknown => {
    switch (member.kind) {
      case 'call':
        return (...args: unknown[]) => {
          const { channel, absent = {}, dropFalsy } = member;
          for (const [index, value] of Object.entries(absent)) args[Number(index)] ??= value;
          return transport.call(channel, dropFalsy ? args.filter(Boolean) : args);
        };
      case 'post':
        return (...args: unknown[]) => {
          const { channel, pack } = member;
          transport.post(channel, pack ? Object.fromEntries(pack.map((field, i) => [field, args[i]])) : args[0]);
        };
      case 'event':
        return (listener: () => void) => transport.on(member.channel, listener);
      case 'constant':
        return transport.constants[member.name];
      case 'path-of-file':
        return (file: unknown) => transport.pathsOf([file])[0];
    }
  };
  return build(table);
}

/** Source of a function that makes a page's `vantoroDesktop` from its transport. */
export function bridgeSource(): string {
  return `(transport) => (${buildBridge.toString()})(${JSON.stringify(BRIDGE)}, transport)`;
}
