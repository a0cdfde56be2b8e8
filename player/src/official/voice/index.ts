/*
 * Makes the voice component available as the `input` view of an official extension.
 */
import type { OfficialExtension } from '../../extensions/viewProps.ts';
import VoiceInput from './VoiceInput.vue';

export default { views: { input: VoiceInput } } satisfies OfficialExtension;
