/*
 * Registers the checkout component under the view name `checkout`.
 */
import type { OfficialExtension } from '../../extensions/viewProps.ts';
import Checkout from './Checkout.vue';

export default { views: { checkout: Checkout } } satisfies OfficialExtension;
