/**
 * Icons on a grid of 24 by 24, with lines 2 wide. `solid` parts are filled. Works and extensions refer to the names, so
 * these must stay.
 */
export const GLYPHS = {
  fasong: { line: 'M21 3 10 14M21 3l-7 18-4-7-7-4z' },
  maikefeng: { line: 'M12 3a3 3 0 0 1 3 3v6a3 3 0 0 1-6 0V6a3 3 0 0 1 3-3zM5 11a7 7 0 0 0 14 0M12 18v3' },
  dazishezhi: {
    line: 'M4 6h16a1 1 0 0 1 1 1v10a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V7a1 1 0 0 1 1-1zM7 10h.01M12 10h.01M17 10h.01M8 14h8',
  },
  duihua: {
    line: 'M4 4h11a1 1 0 0 1 1 1v6a1 1 0 0 1-1 1H9l-4 3v-3H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1zM19.5 9h.5a1 1 0 0 1 1 1v6a1 1 0 0 1-1 1h-1v3l-4-3h-3',
  },
  pifu: { line: 'M8 4 3 7l2 4 2-1v10h10V10l2 1 2-4-5-3a4 4 0 0 1-8 0z' },
  dingwei: {
    line: 'M12 21c4-4.5 7-7.8 7-11a7 7 0 0 0-14 0c0 3.2 3 6.5 7 11zM12 12.5a2.5 2.5 0 1 0 0-5 2.5 2.5 0 0 0 0 5z',
  },
  tuichu: { line: 'M14 4H5v16h9M10 12h11M17 8l4 4-4 4' },
  shezhi: { line: 'M12 2.5 20.2 7.2v9.6L12 21.5l-8.2-4.7V7.2zM12 15a3 3 0 1 0 0-6 3 3 0 0 0 0 6z' },
  xianshiqi: { line: 'M4 4h16a1 1 0 0 1 1 1v10a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1zM12 16v4M8 20h8' },
  shang: { line: 'M12 20V4M5 11l7-7 7 7' },
  xia: { line: 'M12 4v16M5 13l7 7 7-7' },
  jinbi: { line: 'M12 21a9 9 0 1 0 0-18 9 9 0 0 0 0 18zM8.5 7.5 12 12l3.5-4.5M12 12v5M9 14h6' },
  huiyuanka: { line: 'M4 5h16a1 1 0 0 1 1 1v12a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V6a1 1 0 0 1 1-1zM3 10h18M7 15h4' },
  tiaosepan: {
    line: 'M12 3a9 9 0 1 0 0 18c1.7 0 2-1.2 1.5-2.3-.6-1.4.3-2.7 1.8-2.7H18a3 3 0 0 0 3-3c0-5.5-4-10-9-10zM8 9h.01M12 7h.01M16 9h.01M7.5 13h.01',
  },
  'CRMEB-433-huiyuankajihuo-mianxing': {
    solid:
      'M4 5h16a1 1 0 0 1 1 1v12a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V6a1 1 0 0 1 1-1zM10.6 16.4l6.6-6.6-1.4-1.4-5.2 5.2-2.4-2.4-1.4 1.4z',
  },
  tubiao11: { line: 'M4 20h16M7 16v-5M12 16V6M17 16V9' },
  yaoji: { line: 'M9 3h6M10 3v6l-5 9a2 2 0 0 0 1.8 3h10.4a2 2 0 0 0 1.8-3l-5-9V3M7.5 14h9' },
  zhizuogongju_daoju: {
    line: 'M20.5 5.5 17 9l-2-2 3.5-3.5a5 5 0 0 0-6.6 6.2l-7.5 7.5a1.7 1.7 0 0 0 2.4 2.4l7.5-7.5a5 5 0 0 0 6.2-6.6z',
  },
  keshihuapingtaiicon_shituguanli: {
    line: 'M4 4h16a1 1 0 0 1 1 1v14a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1zM3 9h18M9 9v11',
  },
  'a-wenjianjiawenjian': { line: 'M3 6a1 1 0 0 1 1-1h5l2 3h9a1 1 0 0 1 1 1v9a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1z' },
  xingxing: { line: 'm12 3 2.8 5.7 6.2.9-4.5 4.4 1.1 6.2-5.6-2.9-5.6 2.9L7.5 14 3 9.6l6.2-.9z' },
  lifangti: { line: 'm12 3 8 4.5v9L12 21l-8-4.5v-9zM4 7.5l8 4.5 8-4.5M12 12v9' },
  quanjuziyuanguanli: {
    line: 'M12 21a9 9 0 1 0 0-18 9 9 0 0 0 0 18zM3 12h18M12 3c3.5 3.5 3.5 14.5 0 18M12 3c-3.5 3.5-3.5 14.5 0 18',
  },
  ziyuanguanli: { line: 'M4 4h6v6H4zM4 14h6v6H4zM14 14h6v6h-6zM17 2.8 21.2 7 17 11.2 12.8 7z' },
  zuopinshu: { line: 'M4 4h4v16H4zM8 8h4v12H8zM13.5 7l3.5-1 4 13-3.5 1z' },
  bianliang: {
    line: 'M8 4H7a2 2 0 0 0-2 2v4l-2 2 2 2v4a2 2 0 0 0 2 2h1M16 4h1a2 2 0 0 1 2 2v4l2 2-2 2v4a2 2 0 0 1-2 2h-1M9.5 9.5l5 5M14.5 9.5l-5 5',
  },
  isolate: { line: 'M3 8V4h4M17 4h4v4M21 16v4h-4M7 20H3v-4M9 9h6v6H9z' },
  zhinengti: {
    line: 'M6 8h12a2 2 0 0 1 2 2v7a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2v-7a2 2 0 0 1 2-2zM12 8V4M9 13.5h.01M15 13.5h.01M1.5 12v3M22.5 12v3',
  },
  zhanlvelantu: { line: 'M4 4h6v5H4zM14 4h6v5h-6zM14 15h6v5h-6zM10 6.5h4M7 9v8.5h7' },
  mulu: { line: 'M4 6h.01M4 12h.01M4 18h.01M9 6h11M9 12h11M9 18h11' },
  fenxiangzhuanfa: { line: 'M14 5l7 6-7 6v-4c-5 0-8.5 1.5-11 5 .5-6 4-9 11-9z' },
  fenzhijiedian: {
    line: 'M6 7.5a2.5 2.5 0 1 0 0-5 2.5 2.5 0 0 0 0 5zM6 21.5a2.5 2.5 0 1 0 0-5 2.5 2.5 0 0 0 0 5zM18 10.5a2.5 2.5 0 1 0 0-5 2.5 2.5 0 0 0 0 5zM6 7.5v9M18 10.5c0 4-12 2-12 6',
  },
  JC_045: {
    line: 'M4 10h16v9a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1zM4 10l-.5-3.5L19 3.5l.5 3.4zM8.5 5.6l2.5 3M13.5 4.6l2.5 3',
  },
  JC_046: { line: 'M4 4h16v16H4zM8 4v16M16 4v16M4 9h4M4 15h4M16 9h4M16 15h4' },
  'dianzan-shixin': {
    solid:
      'M7 10l4-7a2.5 2.5 0 0 1 2.5 2.5V9H19a2 2 0 0 1 2 2.3l-1.2 7a2 2 0 0 1-2 1.7H4a1 1 0 0 1-1-1v-8a1 1 0 0 1 1-1z',
  },
  'dianzan-xiankuang': {
    line: 'M7 10l4-7a2.5 2.5 0 0 1 2.5 2.5V9H19a2 2 0 0 1 2 2.3l-1.2 7a2 2 0 0 1-2 1.7H4a1 1 0 0 1-1-1v-8a1 1 0 0 1 1-1zM7 10v10',
  },
  fanhui: { line: 'M8 5l-5 5 5 5M3 10h11a5 5 0 0 1 0 10h-4' },
  sousuo: { line: 'M10.5 17a6.5 6.5 0 1 0 0-13 6.5 6.5 0 0 0 0 13zM15.5 15.5 21 21' },
  pinglun: {
    line: 'M4 4h16a1 1 0 0 1 1 1v10a1 1 0 0 1-1 1h-8l-5 4v-4H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1zM8 10h.01M12 10h.01M16 10h.01',
  },
  guanbiquanping: { line: 'M9 4v5H4M20 9h-5V4M15 20v-5h5M4 15h5v5' },
  quanping: { line: 'M4 9V4h5M15 4h5v5M20 15v5h-5M9 20H4v-5' },
  guanbi: { line: 'M5 5l14 14M19 5 5 19' },
  zanting: { solid: 'M6 4h4v16H6zM14 4h4v16h-4z' },
  danmushezhi: {
    line: 'M21 11V6a1 1 0 0 0-1-1H4a1 1 0 0 0-1 1v12a1 1 0 0 0 1 1h7M7 10h7M7 14h4M18 21a3.5 3.5 0 1 0 0-7 3.5 3.5 0 0 0 0 7zM18 17.5h.01',
  },
  bofang: { line: 'M7 4l13 8-13 8z' },
  guanbidanmu: { line: 'M9 5h11a1 1 0 0 1 1 1v11M16 19H4a1 1 0 0 1-1-1V6M3 3l18 18M7 14h2M14 10h3' },
  jingyin: { line: 'M4 9v6h4l5 4V5L8 9zM17 10l4 4M21 10l-4 4' },
  bofangshezhi: {
    line: 'M4 7h9M17 7h3M4 17h3M11 17h9M15 9a2 2 0 1 0 0-4 2 2 0 0 0 0 4zM9 19a2 2 0 1 0 0-4 2 2 0 0 0 0 4z',
  },
  shangyiji: { line: 'M19 5 8 12l11 7zM5 5v14' },
  xiayiji: { line: 'M5 5l11 7-11 7zM19 5v14' },
  yinliang: { line: 'M4 9v6h4l5 4V5L8 9zM16.5 9a4 4 0 0 1 0 6M19 6a8 8 0 0 1 0 12' },
  danmu: {
    line: 'M4 5h16a1 1 0 0 1 1 1v12a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V6a1 1 0 0 1 1-1zM7 10h6M16 10h1M7 14h2M12 14h5',
  },
  quxiaowangyequanping: {
    line: 'M4 4h16a1 1 0 0 1 1 1v14a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1zM10 7v3H7M14 17v-3h3',
  },
  wangyequanping: {
    line: 'M4 4h16a1 1 0 0 1 1 1v14a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1zM7 11V8h3M17 13v3h-3',
  },
  huazhonghua: { line: 'M21 10V6a1 1 0 0 0-1-1H4a1 1 0 0 0-1 1v12a1 1 0 0 0 1 1h5M13 13h8v6h-8z' },
  guanbihuazhonghua: { line: 'M21 10V6a1 1 0 0 0-1-1H4a1 1 0 0 0-1 1v12a1 1 0 0 0 1 1h5M14 13l6 6M20 13l-6 6' },
} satisfies Record<string, { line: string } | { solid: string }>;
