/*
 * Turns the Chinese texts in a starter's files into English when the studio runs in English, and
 * hands the files back unchanged in another language. The table is keyed by the exact Chinese
 * text, and its keys are sorted once on loading; the language is asked anew at each call. A text
 * reworded in a starter needs the same change in its key here, or it stays Chinese without an
 * error. Some keys are pieces of a sentence, such as those around the extension's name and id in
 * the README, so that what stands between them is kept.
 */
import { currentLang } from '#studio/i18n/language.tsx';

/** English for the Chinese texts in a new extension's files. Straight quotation marks may break their code. */
const ENGLISH: Readonly<Record<string, string>> = {
  // README
  '这是一个运行扩展模板示例。': 'A sample of an extension that runs in the player.',
  '编辑 `index.ts` 和它旁边的 `.vue` 单文件组件即可。`runtime.entry` 是运行入口，编辑器的 `activate(host)` 不会被调用。Studio 工具操作 `extensions.getSdkDocs` 列出了 sdk、navigation、snapshot、visible、media 与 storage 接口。编译后即可预览和截图，作品中不必有交互节点；只有把交互视图挂到交互节点上时才需要带 `nodeId` 的绑定。代码以受信方式在播放器同一线程中运行，没有沙箱。':
    'Edit `index.ts` and the `.vue` components beside it. `runtime.entry` is where it starts; the editor’s `activate(host)` is not called. The tool operation `extensions.getSdkDocs` lists what sdk, navigation, snapshot, visible, media and storage offer. Once compiled, it can be previewed without an interaction in the work; only a game on an interaction takes a binding with its `nodeId`. The code is trusted and runs in the player’s own thread, without a sandbox.',
  '欢迎！': 'Welcome!',
  '这是你的扩展「': 'This is your extension “',
  '」（`': '” (`',
  '`）。': '`).',
  下一步: 'Next steps',
  '打开 `index.tsx`，在 `activate(host)` 中通过 `host.commandRegistry`、`host.panelRegistry` 等注册能力。可以直接写 JSX：Studio 加载时会自动编译，不需要任何构建工具。':
    'Open `index.tsx` and register what the extension adds in `activate(host)`, through `host.commandRegistry`, `host.panelRegistry` and so on. Write JSX as you like: the studio compiles it, no build tool is needed.',
  '状态 Hook 请从 `globalThis.__VTS_EXTENSION_REACT__` 获取，不要按名称导入组件框架：裸模块导入无法解析。':
    'Take hooks from `globalThis.__VTS_EXTENSION_REACT__`; the component framework cannot be imported by its name.',
  '保存后 Studio 会自动重新加载扩展，不需要重启；也可以在扩展详情中点击「刷新（热更新）」。':
    'The studio reloads the extension whenever you save, without a restart. Reload in its details does the same.',
  '完整的 API 参考见 Studio 的「设置 → 关于与支持」。':
    'The whole API is in the studio’s Settings, under About & Support.',
  '扩展详情中的「打包为 zip」会把扩展导出到 `build/extensions/`，可用于安装测试。':
    'The details can also pack it as a zip into `build/extensions/`, to try its installation.',

  // blank, panel
  '在这里通过 host.commandRegistry、host.panelRegistry 等注册能力。':
    'Register what the extension adds here, through host.commandRegistry, host.panelRegistry and so on.',
  '用法见 Studio 的「设置 → 关于与支持」：扩展开发文档、扩展 API 参考。':
    'The extension documents and the API reference are in the studio’s Settings, under About & Support.',
  你好面板: 'Hello panel',
  '编辑器扩展不能 import React：Studio 把自己的那一份放在这个全局变量上。下面的标签会被编译成对 h 的调用。':
    'Editor extensions cannot import React: the studio offers its own in this global. The tags below become calls of h.',
  '你好，点击次数：': 'Hello! Clicks: ',

  // runtime-entry
  '开始页的使命：让玩家决定从头开始还是继续。作出决定之前，播放器不加载任何游戏内容。':
    'A start page lets players choose to begin or to go on. Until then the player loads nothing of the game.',
  '完整约定见扩展开发文档 09-component-contracts §6.1。':
    'For the whole contract see 09-component-contracts §6.1 in the extension documents.',
  '这份代码作为受信代码在播放器里运行，没有隔离沙箱。':
    'This code runs in the player as trusted code, without a sandbox.',
  故事即将开始: 'The story is about to begin',
  准备进入作品: 'Ready when you are',
  '正在进入…': 'Starting…',
  开始游戏: 'New game',
  继续游戏: 'Continue',

  // runtime-overlay
  '常驻层的使命：在整个游玩过程中显示信息。visible 为 false 时停下自己的计时器和动画；它不替换播放内核。':
    'An overlay informs throughout the game. While visible is false, stop its timers and animations. It does not replace the player.',
  作品信息: 'About',

  // runtime-modal
  'Esc 确认小窗的使命：玩家想离开时，说清后果并给出去处。见扩展开发文档 09-component-contracts §6.4。':
    'The Esc dialog tells players who want to leave what follows, and where to go. See 09-component-contracts §6.4 in the extension documents.',
  '必须：提供继续、回开始页、退出三个出口，全部通过 navigation 完成。':
    'Do: offer to stay, to go to the start page and to quit, all through navigation.',
  '不得：自己监听 Esc 或自己暂停剧情，这些由播放器负责。':
    'Do not: listen for Esc or pause the story yourself. The player does.',
  '验收：在「Esc 弹窗」里选中本视图；播放中按 Esc 弹出，再按一次关闭；三个按钮各去该去的地方。':
    'Check: choose this view as the Esc dialog. Esc opens and closes it during play, and each button leads where it says.',
  纸片最上面一行: 'The first line of the dialog',
  '要离开这里吗？': 'Leave now?',
  '走的话，停在最近一次自动存档。': 'You will go on from the last automatic save.',
  一句话交代后果: 'What follows, in one sentence',
  '按 Esc 或顶栏按钮弹出的离开确认小窗：继续、回开始页、退出三个出口。':
    'Opens with Esc or the button at the top and asks before leaving: stay, go to the start page, or quit.',
  再待一会: 'Stay',
  回到开始页: 'Start page',
  退出游戏: 'Quit',
  标题: 'Title',
  正文: 'Text',

  // runtime-chapters
  '章节列表的使命：告诉玩家有哪些章、自己在哪一章、哪些还进不去。见扩展开发文档 09-component-contracts §6.3。':
    'A chapter list tells which chapters there are, which one is playing and which are closed. See 09-component-contracts §6.3 in the extension documents.',
  '必须：如实显示解锁与付费状态，标出当前章，提供通往星路图的入口。':
    'Do: show truly what is unlocked and paid for, mark the current chapter, and lead to the star chart.',
  '不得：自己推算解锁状态，或让未解锁的章可以点击。':
    'Do not: work out yourself what is unlocked, or let closed chapters be clicked.',
  '验收：未解锁的章置灰；当前章有标记；「进入 ›」打开星路图，打不开时有提示。':
    'Check: closed chapters are grey, the current one is marked, and Open leads to the star chart or says why not.',
  '替换官方章节列表：章解锁状态如实、当前章标记、"进入 ›"通往星路图。':
    'Takes the place of the chapter list: shows what is unlocked, marks the current chapter, and leads to the star chart.',
  当前章: 'Current',
  可进入: 'Open',
  已购: 'Bought',
  未解锁: 'Locked',
  '星路图不是本扩展的面，打开它需要 manifest 里声明的 surface.open。':
    'The star chart is not this extension’s: opening it takes surface.open, which the manifest declares.',
  打开星路图失败: 'The star chart could not be opened',
  章节大纲: 'Chapters',
  '进入 ›': 'Open ›',

  // runtime-starchart
  '星路图的使命：让玩家看清走过的路，并能回到其中任何一点。':
    'A star chart shows players the way they came, and lets them go back to any point of it.',
  '见扩展开发文档 09-component-contracts §6.2 与 10-starchart-replacement。':
    'See 09-component-contracts §6.2 and 10-starchart-replacement in the extension documents.',
  '必须：点已走的卡回溯，标出当前位置与活线，显示探索进度，能拖动和缩放。':
    'Do: go back by a click on a visited card, mark the current place and the live way, show the progress, move and zoom.',
  '不得：默认画出没走过的节点（空壳卡也算剧透），自己推算活线，或在回溯等待确认时关闭自己。':
    'Do not: draw what was not visited by default (empty cards are spoilers too), work out the live way yourself, or close while a way back waits for its confirmation.',
  '验收：新存档只见起点；走过的卡点得回去；回溯后原来的路还在，但不再是活线。':
    'Check: a new game shows its start only, visited cards lead back, and the way that was left stays but is no longer live.',
  防剧透档位: 'Against spoilers',
  '只画走过的（默认）': 'Visited only (default)',
  打码占位: 'Blurred placeholders',
  '整章全图（作者校对）': 'Whole chapter (for the author)',
  '对玩家默认只画走过的；空壳卡也算剧透':
    'Players see only what they have visited by default; empty cards are spoilers too',
  显示选项文案: 'Show choices',
  '连线上压选项小字（edges[].label）': 'Writes the choices on the lines (edges[].label)',
  '替换官方星路图：点已走节点回溯、未走不画、活线/当前标记、底部探索进度。':
    'Takes the place of the star chart: a click on a visited node goes back, others are not drawn; marks the live way and the current node, with the progress below.',
  '一、塑形：数据源只给拓扑，怎么摆由视图决定。这里从入口逐层展开，一层一列。':
    '1. Layout: the data only tell what is connected. Here each step from the entry is a column.',
  '遍历 Map 时也会走到途中新加入的项，所以它同时就是队列。':
    'Going through a Map also reaches what is added on the way, so it is the queue too.',
  '二、防剧透：决定哪些卡画出来，哪些只是打码的占位。':
    '2. Spoilers: which cards are drawn, and which are blurred placeholders.',
  '三、连线：是不是活线只问 sdk.starchart，不自己推算。': '3. Lines: only sdk.starchart knows which are live.',
  '四、视口：拖动与缩放。': '4. View: moving and zooming.',
  '播放器可能把整页转了 90 度，指针坐标却不跟着转。':
    'The player may have turned the page by a quarter, and pointer positions do not turn with it.',
  '一按下就捕获指针的话，卡片永远收不到点击。': 'If the pointer were captured at once, no card would ever be clicked.',
  '等待确认时不能关闭：关闭会取消这次回溯。': 'Stay open while it waits for a confirmation: closing would cancel it.',
  '回溯已提交，等待确认…': 'Waiting for your confirmation…',
  回溯失败: 'Going back failed',
  '拖动时只改外层的 transform，不重画每张卡。': 'A drag changes only this transform and redraws no card.',
  探索: 'Explored',

  // runtime-minigame
  '模板示例：主题开始页': 'Sample start page',
  '整包扩展的开始页皮肤；替换成你自己的视觉与文案。': 'Put your own title, text and look here.',
  '模板示例 HUD': 'Sample HUD',
  '模板示例：商店': 'Sample shop',
  关闭: 'Close',
  '故事进度：已探索': 'Story progress: explored',
  个节点: 'nodes',
  '把这里换成背包、商店或设置面板。': 'Put a bag, a shop or settings here.',
  '弹窗打开时剧情已暂停（playbackState = {{ snapshot.playbackState }}）':
    'The story pauses while this is open (playbackState = {{ snapshot.playbackState }})',
  '，关闭后自动续播。': ', and goes on once it is closed.',
  完成并返回: 'Done',
  '点击由播放器处理：它会以 mode 为 popup 再显示一次本视图。':
    'The player handles the click: it shows this view once more, with the mode popup.',
  商店: 'Shop',
  '保存的配置不会被填上默认值，所以这里的兜底值要与 index.ts 里的 default 一致。':
    'Stored settings are not filled up with defaults, so these values have to match the defaults in index.ts.',
  '蓄力条上的五格，合起来是 100。': 'The five bands of the meter, 100 together.',
  "'红格'": "'Red'",
  "'蓝格'": "'Blue'",
  "'金格'": "'Gold'",
  '指针的位置，0 到 100。': 'Where the needle is, from 0 to 100.',
  '按住蓄力，松手起跳': 'Hold to charge, let go to jump',
  松手起跳: 'Let go to jump',
  本局结果: 'Your result',
  按住蓄力: 'Hold to charge',
  '蓄力 ${': 'Charge ${',
  '本局 ${score.value} 分': 'Score: ${score.value}',
  '按下的默认行为被拦掉后按钮得不到焦点，而空格键需要它。':
    'Without the default of a press the button gets no focus, which the space bar needs.',
  '当前宿主未提供通用交互模块，无法提交结果': 'The result cannot be handed in here',
  '已上报结果，等待宿主选择出口': 'Done! The story goes on…',
  '交卷失败：': 'The result could not be handed in: ',
  'gameClock 是唯一的时间来源：播放器冻结它时（星路图、设置、后台、暂停）指针就停在原地。':
    'Take the time from gameClock only: the needle stops whenever the player stops it (star chart, settings, background, pause).',
  '每份快照里的 execution 都是新对象，只有这个 id 变了才是新的一局。':
    'Every snapshot has a new execution object; only another id means a new game.',
  蓄力一跳: 'The jump',
  '交互位的使命：替换交互节点的交互区，玩完后通过 finish 交出结果。':
    'A game takes the place of an interaction’s choices and hands in its result through finish.',
  '扩展不知道选项的序号，也不自己映射分支：走哪个出口由作者的分支条件决定。':
    'It knows nothing of the branches: the author’s conditions decide which way the story goes.',
  '写配置的规矩：': 'On settings:',
  '- 作者可能想调的每个参数都放进视图的配置，不写死在代码里；':
    '- whatever an author may want to change is a setting of the view, not a constant;',
  '- label 是作者语言里的名词短语，description 用一句话说明这个值改变什么；':
    '- label names it in the author’s words, description tells in one sentence what it changes;',
  '- 一定给出 default，取值范围写进 min、max、step。': '- always give a default, and the range as min, max and step.',
  红格分数: 'Red score',
  蓝格分数: 'Blue score',
  金格分数: 'Gold score',
  指针停在红色格子时得到的分数: 'For stopping on red',
  指针停在蓝色格子时得到的分数: 'For stopping on blue',
  指针停在金色格子时得到的分数: 'For stopping on gold',
  红格颜色: 'Red color',
  蓝格颜色: 'Blue color',
  金格颜色: 'Gold color',
  红色格子的显示颜色: 'The color of the red bands',
  蓝色格子的显示颜色: 'The color of the blue bands',
  金色格子的显示颜色: 'The color of the gold band',
  红格宽度: 'Red width',
  蓝格宽度: 'Blue width',
  金格宽度: 'Gold width',
  '红色格子在蓄力条上占的宽度，左右两端各一半': 'The share of red in the meter, half of it at each end',
  '蓝色格子在蓄力条上占的宽度，左右两端各一半': 'The share of blue in the meter, half of it on each side',
  '金色格子在蓄力条上占的宽度，越宽越容易停到高分': 'The share of gold in the meter: the wider, the easier',
  指针往返速度: 'Needle speed',
  '蓄力时指针来回移动的快慢，越快越难停准': 'How fast the needle moves: the faster, the harder',
  总分: 'Score',
  本局得分: 'The score of this game',
  "全屏弹窗打开时常驻层会被挂起；要浮在弹窗之上，请声明 overlayLayer: 'fullscreen'。":
    "Overlays rest while a full-screen dialog is open. To lie above it, declare overlayLayer: 'fullscreen'.",
  '占位：真正的节点在挂载时由绑定给出。': 'A placeholder: the node is known once the game is added to one.',
  'help 只写作者怎么用（玩家做什么、挂在哪里、能调什么），不超过四行。':
    'help tells the author how to use it: what players do, where it goes and what can be set, in up to four lines.',
  '按住蓄力、松手起跳，指针停在哪一格就按该格计分。':
    'Hold to charge and let go to jump: the band under the needle gives the score.',
  '挂在交互节点的「交互游戏层」上，替换该节点的默认选项弹窗。':
    'Added to an interaction, it takes the place of its choices.',
  '可调：每格分数与颜色、指针往返速度。': 'You can set the scores, the colors and the speed of the needle.',
  '要分输赢：给分支加条件，例如「总分 (临时)」大于等于 50。':
    'For a game that can be lost, give a branch a condition, such as “Score (temporary)” at least 50.',
  '顶栏控制器按钮，点击打开本扩展的商店弹窗。': 'A button at the top that opens this extension’s shop.',
};

/** Longer texts come first, since they may contain shorter ones. */
const TEXTS = Object.keys(ENGLISH).toSorted((a, b) => b.length - a.length);

/** Translates a file of a new extension. Call it before the author's names are put in, or they are translated too. */
export const inAuthorsLanguage = (source: string): string => (currentLang() === 'en' ? toEnglish(source) : source);

/**
 * Goes through the whole text once for each key, and each pass works on the result of the one
 * before. That is why the order of TEXTS matters: `模板示例：商店` must be replaced before `商店`, or the
 * shorter key would leave `模板示例：Shop`, which the longer one no longer matches. The English is
 * given by a function, so that a `$` in it, as in `Score: ${score.value}`, isn't read as a
 * replacement pattern. It doesn't look at the current language, so a caller gets English in any
 * case; text without a key passes through as it is.
 */
export const toEnglish = (source: string): string =>
  TEXTS.reduce((text, chinese) => text.replaceAll(chinese, () => ENGLISH[chinese]!), source);
