import { useEffect, useEffectEvent, useState } from 'react';
import { errorText } from '#studio/platform/errorText.ts';
import { type AccountSecurity, fetchAccountSecurity, type PostResult } from '../account/accountApi.ts';
import { useAuth } from '../session/context.ts';
import { describeNoAnswer } from '../sign-in/loginSession.ts';

/** What to tell the user after a request. If `isChanged` is set, the account's record is loaded again. */
export interface Outcome {
  error?: string;
  notice?: string;
  isChanged?: boolean;
}

export const changed = (notice: string): Outcome => ({ notice, isChanged: true });

/** The error to show if the backend refused a request, else null. */
export const refusalOf = ({ ok, data }: PostResult<{ success?: boolean; message?: string }>, fallback: string) =>
  ok && data.success ? null : { error: data.message || fallback };

/** Loads the account's record and runs the forms' requests. The forms are disabled while one runs. */
export function useAccountSecurity() {
  const { refreshUser } = useAuth();
  const [security, setSecurity] = useState<AccountSecurity>();
  const [loading, setLoading] = useState(true);
  const [{ error, notice }, tell] = useState<Outcome>({});

  const load = (before: Outcome = {}): Promise<void> =>
    fetchAccountSecurity()
      .then((record) => {
        setSecurity(record);
        tell(before);
        void refreshUser();
      })
      .catch((failure: unknown) => tell({ error: errorText(failure) }))
      .finally(() => setLoading(false));

  async function attempt(request: () => Promise<Outcome>): Promise<void> {
    setLoading(true);
    tell({});
    const outcome = await request().catch((failure: unknown): Outcome => ({ error: describeNoAnswer(failure) }));
    tell(outcome);
    if (outcome.isChanged) await load(outcome);
    else setLoading(false);
  }

  const loadFirst = useEffectEvent(() => void load());
  useEffect(() => loadFirst(), []);

  return {
    security,
    loading,
    error,
    notice,
    attempt: (request: () => Promise<Outcome>) => void attempt(request),
    reload: () => void attempt(() => Promise.resolve({ isChanged: true })),
    clearNotice: () => tell((shown) => ({ error: shown.error })),
  };
}

/** The props of the forms, which are shown only once the account's record is loaded. */
export type SecurityForm = ReturnType<typeof useAccountSecurity> & { security: AccountSecurity };
