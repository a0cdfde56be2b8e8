import { useState } from 'react';
import { errorText } from '#studio/platform/errorText.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { useUiExecutionContext } from '#studio/state/operations/workContext.ts';

/** Writes unlock rules, and keeps the last refusal for the screen that asked. */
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
