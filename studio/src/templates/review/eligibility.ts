export interface TemplateReviewEligibility {
  status: 'unavailable' | 'pending' | 'available';
  eligible: boolean;
  /** The last finished check passed; holds while the next is under way. */
  canNavigate: boolean;
}

const UNAVAILABLE: TemplateReviewEligibility = { status: 'unavailable', eligible: false, canNavigate: false };

/** Whether the signed-in user may review templates. */
export const useTemplateReviewEligibilityState = (): TemplateReviewEligibility => UNAVAILABLE;
