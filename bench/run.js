// `npm run bench [WORD] [ROW]`: runs the rows of every bench file whose name contains the word, or those of them whose own
// name contains the second one, and prints them as a table.
import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { runnerImport } from 'vite';

const folder = fileURLToPath(new URL('.', import.meta.url));
const [word = '', rowWord = ''] = process.argv.slice(2);
const files = readdirSync(folder).filter((name) => name.endsWith('.bench.ts') && name.includes(word));

let isAllWell = true;
for (const file of files) {
  await attempt(file, async () => {
    const { module } = await runnerImport(`${folder}${file}`);
    for (const row of module.rows.filter(({ name }) => name.includes(rowWord)))
      await attempt(row.name, () => runRow(row));
  });
}
process.exit(isAllWell ? 0 : 1);

async function runRow(row) {
  const value = await row.run();
  const unit = row.unit ?? '×';
  const isOver = !(value <= row.limit);
  if (isOver) isAllWell = false;
  console.log(
    `${isOver ? 'OVER' : ' ok '}  ${value.toFixed(2).padStart(9)} ${unit}  (limit ${row.limit} ${unit})  ${row.name}`,
  );
}

async function attempt(name, work) {
  try {
    await work();
  } catch (error) {
    isAllWell = false;
    console.log(`FAIL  ${name}: ${String(error).split('\n')[0]}`);
    endLeftPrograms();
  }
}

/** Studios, browsers and screens that a failed row has started would slow down the rows after it. */
function endLeftPrograms() {
  const processes = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,comm='], { encoding: 'utf8' }).trim().split('\n');
  for (const [id, parent, command] of processes.map((line) => line.trim().split(/\s+/))) {
    if (Number(parent) === process.pid && command !== 'ps') process.kill(Number(id));
  }
}
