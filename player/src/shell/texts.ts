/** Texts that the player shows, in Chinese and English. Log lines and messages to extensions are elsewhere. */
const TEXTS = {
  'common.and': ['、', ', '],
  'common.back': ['返回', 'Back'],
  'common.cancel': ['取消', 'Cancel'],
  'common.close': ['关闭', 'Close'],
  'common.retry': ['重试', 'Retry'],

  'boot.work': ['正在加载作品…', 'Loading…'],
  'boot.picture': ['正在加载画面…', 'Loading the first picture…'],
  'boot.start': ['开始', 'Start'],
  'boot.needs_studio': ['此页面需要在 Vantoro Studio 中打开。', 'This page has to be opened in Vantoro Studio.'],
  'boot.silent': ['服务器长时间没有响应', 'the server has not responded for a long time'],
  'boot.incomplete': ['作品没有加载完整。', 'The work did not load completely.'],
  'boot.failed': ['作品无法打开：{reason}', 'This work cannot be opened: {reason}'],
  'boot.launcher_lost': [
    '本地播放已结束。请重新启动作品，从保存的进度继续。',
    'Playback on this computer has ended. Start the work again to go on from your saved progress.',
  ],

  'play.controls': ['播放控制', 'Playback controls'],
  'play.buttons': ['播放控件', 'Player buttons'],
  'play.play': ['播放', 'Play'],
  'play.pause': ['暂停', 'Pause'],
  'play.speed': ['播放速度', 'Playback speed'],
  'play.speed_usual': ['倍速', 'Speed'],
  'play.progress': ['播放进度', 'Playback position'],
  'play.speeding': ['{rate}× 快进中', 'Playing at {rate}×'],
  'play.rewinding': ['正在回溯…', 'Rewinding…'],
  'play.loading': ['加载中', 'Loading'],
  'play.tap': ['点击继续', 'Tap to continue'],
  'play.stuck': ['内容长时间没有加载出来', 'The next part has not arrived for a long time'],
  'play.unsaved': [
    '浏览器无法保存进度，关闭页面后要从头开始。',
    'This browser cannot save your progress. Once the page is closed, the story starts over.',
  ],
  'play.closed_choice': ['{notice}', 'This choice is not open yet.'],
  'play.page_failed': ['页面无法打开', 'This page cannot be opened'],
  'play.interaction_failed': ['这段互动无法显示', 'This interaction cannot be shown'],
  'play.skip': ['继续', 'Continue'],

  'film.failed': ['场景「{scene}」的视频无法播放：{reason}', 'The video of “{scene}” cannot be played: {reason}'],
  'film.missing': ['找不到视频文件', 'the file was not found'],
  'film.interrupted': ['视频加载中断', 'loading was interrupted'],
  'film.unreadable': ['视频无法加载或解码', 'it cannot be loaded or decoded'],
  'film.unreadable_source': [
    '视频无法解码或文件不存在。导出时会自动转换格式，试玩前请先将它转码为 H.264',
    'it cannot be decoded, or the file does not exist. Exports convert it; to test it here, convert it to H.264 first',
  ],
  'film.blind': [
    '此设备无法解码这段视频的画面，将它转码为 H.264 后即可显示',
    'This device cannot decode the picture of this video. Converted to H.264, it will show.',
  ],

  'leave.title': ['要离开吗？', 'Leave now?'],
  'leave.text': ['进度已经保存，下次从这里继续。', 'Your progress is saved. Next time you go on from here.'],
  'leave.lost': ['浏览器没有保存进度。', 'This browser has not saved your progress.'],
  'leave.no': ['继续观看', 'Keep watching'],
  'leave.yes': ['离开', 'Leave'],

  'lock.title': ['付费与解锁', 'Purchase and unlock'],
  'lock.chapter': ['本章节已锁定', 'This chapter is locked'],
  'lock.choice': ['这个选择已锁定', 'This choice is locked'],
  'lock.ways': ['解锁方式', 'Ways to unlock'],
  'lock.coins': ['{price} 金币', '{price} coins'],
  'lock.subscription': ['会员', 'Membership'],
  'lock.ad': ['看广告', 'Watch an ad'],
  'lock.trial': ['观众会停在这里；试玩时可以直接通过。', 'Viewers stop here. In a test play you can pass.'],
  'lock.no_service': [
    '这个版本没有解锁服务，暂时无法解锁。',
    'This version has no unlock service, so this stays locked for now.',
  ],
  'lock.none': ['没有需要解锁的内容', 'Nothing needs to be unlocked'],
  'lock.pass': ['试玩解锁', 'Pass in test play'],

  'ending.failure.headline': ['挑战失败', 'Challenge Failed'],
  'ending.failure.subtext': ['这次没有成功，再试一次吧。', 'Not this time. Give it another try.'],
  'ending.failure.retry': ['重新挑战', 'Try Again'],
  'ending.failure.chapters': ['查看章节', 'View Chapters'],
  'ending.completion.headline': ['恭喜通关', 'Congratulations'],
  'ending.completion.subtext': ['你已完整体验这段故事。', "You've completed the story."],
  'ending.completion.chapters': ['查看章节', 'View Chapters'],
  'ending.chapter.subtext': ['本章结束，故事还在继续。', 'This chapter is over. The story goes on.'],
  'ending.chapter.next': ['进入下一章', 'Next Chapter'],

  'chapters.title': ['章节大纲', 'Chapters'],
  'chapters.button': ['章节', 'Chapters'],
  'chapters.locked': ['未解锁', 'Locked'],
  'chapters.new': ['新章节', 'New'],
  'chapters.current': ['正在观看', 'Now watching'],
  'chapters.explored': ['已探索 {percent}%', '{percent}% explored'],
  'chapters.begin': ['开始「{title}」？', 'Start “{title}”?'],
  'chapters.begin_text': ['故事从这一章继续，物品和数值都带着。', 'The story goes on here, with all you carry.'],
  'chapters.again': ['从头播放「{title}」？', 'Play “{title}” from the beginning?'],
  'chapters.again_text': [
    '故事从这一章的开头重新开始，数值也回到那一刻；持久的物品会留下。',
    'The story starts this chapter anew, with the values of that moment. Lasting items stay with you.',
  ],

  'starmap.locked': ['未解锁', 'Locked'],
  'starmap.previous': ['上一章', 'Previous chapter'],
  'starmap.next': ['下一章', 'Next chapter'],
  'starmap.completion': ['探索进度', 'Progress'],
  'starmap.remove_region': ['删除分幕', 'Remove act'],
  'starmap.to_scene': ['回到场景「{name}」？', 'Go back to the scene “{name}”?'],
  'starmap.to_choice': ['回到选择「{name}」？', 'Go back to the choice “{name}”?'],
  'starmap.to_unnamed_choice': ['回到这个选择？', 'Go back to this choice?'],
  'starmap.rewind_text': [
    '故事从那里重新开始，数值也回到那一刻；持久的物品会留下。',
    'The story starts anew from there, with the values of that moment. Lasting items stay with you.',
  ],
  'starmap.rewind': ['回到这里', 'Go back'],

  'evidence.title': ['物证手札', 'Evidence'],
  'evidence.count': ['{count} 件', '{count} found'],
  'evidence.none': ['还没有找到物证', 'No evidence found yet'],
  'evidence.no_details': ['没有更多记录。', 'Nothing more is recorded.'],
  'evidence.people': ['涉案人物：{names}', 'People involved: {names}'],
  'evidence.physical': ['核心物证', 'Physical evidence'],
  'evidence.testimony': ['人证口供', 'Testimony'],
  'evidence.timeline': ['时间线证据', 'Timeline evidence'],
  'evidence.item': ['搜集线索', 'Clue'],
  'confrontation.title': ['案件对质', 'Confrontation'],
  'confrontation.prompt': ['请出示证明嫌疑人不在场证明造假的物证', 'Present the evidence that breaks the alibi'],
  'confrontation.seconds': ['剩余 {seconds} 秒', '{seconds} s left'],
  'confrontation.tray': ['证物', 'Evidence'],
  'confrontation.empty': ['手札里还没有物证', 'You have no evidence yet'],
  'confrontation.present': ['出示证物', 'Present'],
  'confrontation.nothing': ['不出示', 'Pass'],
  'confrontation.wrong': ['这件证物说明不了问题，换一件试试。', 'This proves nothing. Try another piece.'],
  'confrontation.needed': ['必须出示一件证物。', 'You have to present a piece of evidence.'],

  'voice.placeholder': ['说说你打算怎么做…', 'What will you do?'],
  'voice.hold': ['按住说话', 'Hold to talk'],
  'voice.type': ['打字', 'Type'],
  'voice.choose': ['直接选择', 'Choose instead'],
  'voice.answer': ['你的回答', 'Your answer'],
  'voice.send': ['发送', 'Send'],
  'voice.listening': ['正在听，松开发送', 'Listening. Let go to send'],
  'voice.take_back': ['松开取消', 'Let go to cancel'],
  'voice.judging': ['正在理解…', 'One moment…'],
  'voice.unclear': ['没明白你的意思，换个说法，或直接选择', 'That was not clear. Say it differently, or choose.'],
  'voice.silence': ['按住按钮，说完再松开', 'Hold the button until you have finished.'],
  'voice.microphone': [
    '无法使用麦克风，请检查权限，或直接选择',
    'The microphone cannot be used. Check its permission, or choose.',
  ],
  'voice.timeout': ['识别超时，请再试一次，或直接选择', 'That took too long. Try again, or choose.'],
  'voice.network': ['网络连接不上，请再试一次，或直接选择', 'There is no connection. Try again, or choose.'],
  'voice.server': ['识别服务暂不可用，请直接选择', 'Answers cannot be understood now. Please choose.'],
  'voice.credits': ['识别服务暂不可用，请直接选择', 'Answers cannot be understood now. Please choose.'],
} as const satisfies Record<string, readonly [chinese: string, english: string]>;

/**
 * The keys come from the table itself: `as const satisfies` checks its shape and still keeps each
 * key as a literal, so a misspelt key doesn't compile. Annotating the table as a `Record<string,
 * …>` instead would widen this type to `string`. The order within a pair matters too, as texts are
 * picked by index. `sayAuthored` compares with the Chinese text at index 0, so a stored Chinese
 * default is still translated. Once that wording is edited here, a work that holds the former
 * wording counts as written by its author and is shown as it stands.
 */
export type TextKey = keyof typeof TEXTS;

/**
 * Shared by the whole module and undefined until `setLanguage` is called. Only the exact value
 * `en` selects English; undefined, null and even `en-US` give Chinese. This is a plain variable
 * and no Vue ref, so a change redraws nothing by itself: a text that was already built keeps its
 * language until something calls `say` again. Set it before the first text is built, and call
 * `say` when a text is needed rather than keeping its result in a constant.
 */
let language: string | null | undefined;

/** Sets the player's language, which is that of the studio, also in exports. */
export function setLanguage(next: typeof language): void {
  // Stores the value unchecked, null and undefined included, because both places that read it
  // compare it with `en` and treat the rest as Chinese. The test below has to agree with the one
  // in `say`: if they differed, a screen reader could read English texts with a Chinese voice. A
  // third language would need a change in both tests and a third text in each entry. Until the
  // first call, `say` gives Chinese, while the `lang` attribute stays as the page's HTML has it.
  language = next;
  // Fonts, screen readers and offers to translate the page depend on `lang`.
  document.documentElement.lang = next === 'en' ? 'en' : 'zh-CN';
}

/** The author's own text, or else the default one in the player's language. */
export const sayAuthored = (written: unknown, key: TextKey): string =>
  typeof written === 'string' && written && written !== TEXTS[key][0] ? written : say(key);

/**
 * Picks the text in the current language and fills in its placeholders: `say('lock.coins', {
 * price: 30 })` gives “30 金币” or “30 coins”. The compiler checks the key but not the values, so a
 * forgotten value shows up as the word “undefined”. Values that the text doesn't name are ignored,
 * which lets the two languages differ: `play.closed_choice` uses `notice` in Chinese only.
 * `sayAuthored` passes no values, so it suits only keys whose texts have no placeholders.
 */
export function say(key: TextKey, values: Readonly<Record<string, string | number | undefined>> = {}): string {
  // Goes through the text once, so braces inside a value stay as they are: a chapter titled
  // “{name}” isn't filled in a second time. The replacement is a function because in a replacement
  // string `$&` or `$1` would have a special meaning, and a title may contain such signs. `String`
  // keeps a zero visible, as in “0% explored”. A placeholder's name may consist of letters, digits
  // and underscores; one with a hyphen would not match and would be shown with its braces.
  return TEXTS[key][language === 'en' ? 1 : 0].replace(/\{(\w+)\}/g, (_, name: string) => String(values[name]));
}
