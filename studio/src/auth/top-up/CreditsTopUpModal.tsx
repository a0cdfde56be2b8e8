import { lazy, Suspense } from 'react';
import { useAuth } from '../session/context.ts';

const TopUpDialog = lazy(async () => ({ default: (await import('./TopUpDialog.tsx')).TopUpDialog }));

/** The top-up dialog. Closing it ends the wait for a payment. */
export function CreditsTopUpModal() {
  return <Suspense>{useAuth().creditsModalOpen && <TopUpDialog />}</Suspense>;
}
