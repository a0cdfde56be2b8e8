/** Small stories for tests. */
import { ingestPloqEntries, type PloqConnection, type PloqSnapshot } from '#schema';
import { buildChapter, buildInteraction, buildScene, buildWork } from '#schema/testing/work-builder.ts';

type Raw = Readonly<Record<string, unknown>>;

interface ChapterParts {
  scenes?: Raw[];
  interactions?: Raw[];
  /** Each written as "source handle target"; "-" stands for no handle. */
  connections?: string[];
}

/** Lasts 10 s, with an exit at each of the times given, named after it. */
export function scene(id: string, exits: number[] = [10], parts: Raw = {}): Raw {
  const handles = exits.map((timestamp) => ({ id: `at-${timestamp}`, timestamp, label: '' }));
  return buildScene(id, { handles, ...parts });
}

export function choice(id: string, exits: string[], parts: Raw = {}): Raw {
  const entities = exits.map((exit) => ({
    id: `button-${exit}`,
    type: 'button',
    triggerBinding: { mode: 'output', outputId: exit },
  }));
  return buildInteraction(id, {
    stage: { outputs: exits.map((exit) => ({ id: exit, name: exit })), entities },
    ...parts,
  });
}

export function connect(lines: readonly string[]): PloqConnection[] {
  return lines.map((line) => {
    const [source = '', handle = '', target = ''] = line.split(' ');
    return { source, sourceHandle: handle === '-' ? '' : handle, target };
  });
}

export function lines(connections: readonly PloqConnection[]): string[] {
  return connections.map(({ source, sourceHandle, target }) => `${source} ${sourceHandle || '-'} ${target}`);
}

/** Connections go in as they are written, without the repairs that opening a work makes. */
export function story(...chapters: ChapterParts[]): PloqSnapshot {
  const loaded = ingestPloqEntries(
    buildWork({
      chapters: chapters.map(({ scenes = [], interactions = [] }) => buildChapter({ scenes, interactions })),
    }),
  );
  return {
    ...loaded,
    chapters: loaded.chapters.map((chapter, index) => ({
      ...chapter,
      connections: connect(chapters[index]?.connections ?? []),
    })),
  };
}
