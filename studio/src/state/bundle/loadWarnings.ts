import type { PloqLoadWarning } from '#schema';
import { notify } from '#studio/components/notice.tsx';

export const notifyPloqLoadWarning = (warning: PloqLoadWarning): void =>
  void notify('warning', warning.message, { duration: 10_000 });
