/*
 * Checks the throttling of error reports against a stubbed backend, with a clock that is moved by
 * hand.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { stubProject } from '#studio/state/images/testProject.ts';
import { reportClientErrorFromCatch } from './errorReports.ts';

test('a failure that repeats is reported ever more seldom, with the count of those left out, and a cancelled request never', () => {
  // Only the date is faked, since the throttling compares times and sets no timers.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const details: unknown[] = [];
  stubProject().answers['/report-error'] = ({ detail }) => {
    details.push(detail);
    return 200;
  };
  // Reports go out at 0, 60 and 180 seconds. Those at 20 and 40 are held back, then the five from
  // 80 to 160.
  for (let seconds = 0; seconds <= 180; seconds += 20) {
    reportClientErrorFromCatch(new Error('提交失败'), 'submit');
    reportClientErrorFromCatch(new Error('The operation was aborted.'), 'submit');
    vi.advanceTimersByTime(20_000);
  }
  expect(details).toEqual([undefined, '近期被压缩 2 次相同错误', '近期被压缩 5 次相同错误']);
});
