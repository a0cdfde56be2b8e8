/*
 * Declares the hints on submitting, browsing and reviewing templates, judged purely by flags in
 * `customData`. An absent flag is false, so a hint stays quiet until its view reports itself open.
 */
import { defineHint, flag } from './definition.ts';

/**
 * Two of these share an anchor and the flag `templateCatalogOpen`, but only `template.online-open`
 * is a bubble, so they don't compete in the scheduler.
 */
export const templateHints = [
  defineHint({
    id: 'template.submission',
    introducedIn: '1.1.64',
    kind: 'empty',
    anchor: 'template-submission-empty',
    priority: 20,
    texts: ['templateSubmission.hintTitle', 'templateSubmission.hintBody'],
    when: flag('templateSubmissionOpen'),
    isDone: flag('templateSubmissionSubmitted'),
  }),
  defineHint({
    id: 'template.catalog',
    introducedIn: '1.1.64',
    kind: 'empty',
    anchor: 'welcome-templates-section',
    priority: 20,
    texts: ['welcomeTemplates.hintTitle', 'welcomeTemplates.hintBody'],
    when: flag('templateCatalogOpen'),
    isDone: flag('templateCreated'),
  }),
  defineHint({
    id: 'template.online-open',
    introducedIn: '1.1.69',
    anchor: 'welcome-templates-section',
    placement: 'top',
    priority: 30,
    texts: ['welcomeTemplates.onlineHintTitle', 'welcomeTemplates.onlineHintBody'],
    when: flag('templateCatalogOpen'),
    // Creating a template also settles this hint, even if no online one was opened.
    isDone: (context) => ['templateOnlineOpened', 'templateCreated'].some((name) => flag(name)(context)),
  }),
  defineHint({
    id: 'template.review',
    introducedIn: '1.1.64',
    kind: 'empty',
    anchor: 'template-review-section',
    priority: 20,
    texts: ['templateReview.hintTitle', 'templateReview.hintBody'],
    when: flag('templateReviewOpen'),
    isDone: flag('templateReviewDecided'),
  }),
];
