/** What an ending says where its author wrote nothing. */
const CHINESE: Record<string, string> = {
  'ending.failure.headline': '挑战失败',
  'ending.failure.subtext': '这次没有成功，再试一次吧。',
  'ending.failure.retry': '重新挑战',
  'ending.failure.chapters': '查看章节',
  'ending.completion.headline': '恭喜通关',
  'ending.completion.subtext': '你已完整体验这段故事。',
  'ending.completion.chapters': '查看章节',
  'ending.chapter.subtext': '本章结束，故事还在继续。',
  'ending.chapter.next': '进入下一章',
};

const ENGLISH: Record<string, string> = {
  'ending.failure.headline': 'Challenge Failed',
  'ending.failure.subtext': 'Not this time. Give it another try.',
  'ending.failure.retry': 'Try Again',
  'ending.failure.chapters': 'View Chapters',
  'ending.completion.headline': 'Congratulations',
  'ending.completion.subtext': "You've completed the story.",
  'ending.completion.chapters': 'View Chapters',
  'ending.chapter.subtext': 'This chapter is over. The story goes on.',
  'ending.chapter.next': 'Next Chapter',
};

/** That of the studio in which the author saw these texts. It comes with a frame's address, or with an export's bundle. */
let language = new URLSearchParams(location.search).get('lang');

export const setEndingLanguage = (next: string): void => void (language = next);

export function endingText(key: string): string {
  const texts = language === 'en' ? ENGLISH : CHINESE;
  return texts[key] ?? key;
}
