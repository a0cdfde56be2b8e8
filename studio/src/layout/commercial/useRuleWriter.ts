import { useState } from 'react';
import { errorText } from '#studio/platform/errorText.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { useUiExecutionContext } from '#studio/state/operations/workContext.ts';

/** Writes unlock rules. `error` holds the message of the last write if it failed, for the view to show. */
export function useRuleWriter() {
  const context = useUiExecutionContext();
  const [error, setError] = useState('');
  return {
    error,
    clearError: () => setError(''),
    /** False when nothing was written. */
    write: (operation: (context: StudioExecutionContext) => void): boolean => {
      if (!context) return false;
      try {
        operation(context);
        setError('');
        return true;
      } catch (failure) {
        setError(errorText(failure));
        return false;
      }
    },
  };
}
