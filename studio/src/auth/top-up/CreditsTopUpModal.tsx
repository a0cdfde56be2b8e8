import { lazy, Suspense } from 'react';
import { useAuth } from '../session/context.ts';

const TopUpDialog = lazy(async () => ({ default: (await import('./TopUpDialog.tsx')).TopUpDialog }));

/** The top-up dialog of a page. Closing it ends the wait for a payment; an unpaid order is left to the backend. */
export function CreditsTopUpModal() {
  return <Suspense>{useAuth().creditsModalOpen && <TopUpDialog />}</Suspense>;
}
