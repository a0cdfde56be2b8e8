import { StageRuntimeEngine } from '#core';
import { UniversalStageDataSchema } from '#schema';
import { fastest, type BenchRow } from './row.ts';

const TICKS = 1000;
const ENTITIES = 200;
const RECEIVERS_EACH = 4;

/** A busy stage on which nothing is due yet: every tick looks at each receiver and runs none. */
function ticker(): () => void {
  const entities = Array.from({ length: ENTITIES }, (_, i) => ({
    id: `entity-${i}`,
    timeWindow: { from: 0, to: 7000 },
    emitters: [{ signalName: `signal-${i}` }],
    receivers: [
      { listenSignal: `signal-${i + 1}` },
      { listenSourceType: 'time_elapsed' as const, timeThreshold: 7000 },
      { listenSourceType: 'time_video' as const, timeThreshold: 7000 },
      { listenSourceType: 'variable' as const, variableCondition: { variableName: 'hits', compareValue: i + 1 } },
    ],
  }));
  const stage = UniversalStageDataSchema.parse({ localVariables: [{ name: 'hits' }], entities });
  const engine = new StageRuntimeEngine({ stage });
  let time = 0;
  return () => {
    for (let i = 0; i < TICKS; i++) {
      time += 0.001;
      engine.onTimeTick({ elapsedSec: time, videoRelativeSec: time });
    }
  };
}

export const rows: BenchRow[] = [
  {
    name: `stage: a tick with ${ENTITIES} entities`,
    limit: 0.1,
    unit: 'ms',
    run: async () => (await fastest(10, ticker())) / TICKS,
  },
  {
    name: 'stage: garbage of a tick for each receiver that does not match',
    limit: 1,
    unit: 'bytes',
    run() {
      const tick = ticker();
      for (let i = 0; i < 10; i++) tick();
      // A collection in the middle of a run makes its figure useless, so the middle one of several counts.
      const grown = Array.from({ length: 9 }, () => {
        const before = process.memoryUsage().heapUsed;
        tick();
        return process.memoryUsage().heapUsed - before;
      }).sort((a, b) => a - b);
      return grown[4]! / (TICKS * ENTITIES * RECEIVERS_EACH);
    },
  },
];
