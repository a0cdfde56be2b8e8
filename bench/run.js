// `npm run bench [WORD]`: runs the rows of every bench file whose name contains the word and prints them as a table.
import { readdirSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { runnerImport } from 'vite';

const folder = fileURLToPath(new URL('.', import.meta.url));
const word = process.argv[2] ?? '';
const files = readdirSync(folder).filter((name) => name.endsWith('.bench.ts') && name.includes(word));

let over = 0;
for (const file of files) {
  const { module } = await runnerImport(`${folder}${file}`);
  for (const row of module.rows) {
    const value = await row.run();
    const unit = row.unit ?? '×';
    const isOver = !(value <= row.limit);
    if (isOver) over++;
    console.log(
      `${isOver ? 'OVER' : ' ok '}  ${value.toFixed(2).padStart(9)} ${unit}  (limit ${row.limit} ${unit})  ${row.name}`,
    );
  }
}
process.exit(over > 0 ? 1 : 0);
