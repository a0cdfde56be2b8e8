// `npm test`: sets the machine up, checks and builds everything, runs all tests and ends with their count.
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { root, run, setUp } from './setup.js';

setUp();
const results = join(root, '.cache/results');
rmSync(results, { recursive: true, force: true });

if (!run('npm run --silent check')) process.exit(1);
// A test that fails is tried once more. One that then passes is named as flaky, and holds up nothing.
const runs = [run('npm run --silent test:unit -- --retry=1'), run('npm run --silent test:e2e -- --retries=1')];

const read = (name) => JSON.parse(readFileSync(join(results, `${name}.json`), 'utf8'));
const unit = read('unit');
const { stats } = read('e2e');
for (const { name, assertionResults } of unit.testResults) {
  for (const { fullName, status, failureMessages } of assertionResults) {
    if (status === 'passed' && failureMessages.length > 0)
      console.log(`flaky: ${name} › ${fullName}\n${failureMessages[0]}`);
  }
}
const passed = unit.numPassedTests + stats.expected + stats.flaky;
const failed = unit.numFailedTests + stats.unexpected;
console.log(`${passed} passed, ${failed} failed`);
process.exitCode = runs.every(Boolean) && passed > 0 && failed === 0 ? 0 : 1;
