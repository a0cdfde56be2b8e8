import { ingestPloqEntries, type PloqConnection, type PloqSnapshot } from '#schema';
import { buildChapter, buildInteraction, buildScene, buildWork } from '#schema/testing/work-builder.ts';

type Raw = Readonly<Record<string, unknown>>;

interface ChapterParts {
  scenes?: Raw[];
  interactions?: Raw[];
  /** Each written as "source handle target"; "-" stands for no handle. */
  connections?: string[];
}

/** A scene of 10 s with an exit at each of the given times, named after the time. */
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

/** Builds a work whose connections stay as written, without the repairs made when a work is opened. */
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
