/** One-click looks for the option menu. A preset isn't stored itself: its fields are merged into the theme's layout. */
import type { InteractionLayout } from '#schema';

export interface ThemePreset {
  id: string;
  name: string;
  desc: string;
  /** The colours of background, border and text. */
  swatch: readonly [string, string, string];
  layout: Partial<InteractionLayout>;
}

interface Look {
  background: string;
  border: string;
  text: string;
  borderWidth: number;
  radius: number;
  countdown: string;
}

/** All presets set the same fields, so a new preset replaces the previous one completely. */
function preset(id: string, name: string, desc: string, look: Look): ThemePreset {
  return {
    id,
    name,
    desc,
    swatch: [look.background, look.border, look.text],
    layout: {
      optionBackgroundColor: look.background,
      optionShowBackground: true,
      optionTextColor: look.text,
      optionBorderColor: look.border,
      optionShowBorder: true,
      optionBorderWidth: look.borderWidth,
      optionRadius: look.radius,
      titleTextColor: look.text,
      countdownColor: look.countdown,
      optionsPerRow: 1,
    },
  };
}

export const THEME_PRESETS: readonly ThemePreset[] = [
  preset('classic-dark', '极简暗黑', '纯黑背景 / 白色文字 / 极简边框', {
    background: '#1c1c1e',
    border: 'rgba(255, 255, 255, 0.25)',
    text: '#ffffff',
    borderWidth: 1,
    radius: 4,
    countdown: '#ffffff',
  }),
  preset('warm-film', '胶片暖调', '暖棕底色 / 暖金文字 / 复古边框', {
    background: '#1c1410',
    border: '#b45309',
    text: '#fef3c7',
    borderWidth: 1.5,
    radius: 3,
    countdown: '#ffd60a',
  }),
  preset('neon-cyber', '赛博霓虹', '暗紫底色 / 青色文字 / 霓虹边框', {
    background: '#05010f',
    border: '#d946ef',
    text: '#22d3ee',
    borderWidth: 1.5,
    radius: 6,
    countdown: '#22d3ee',
  }),
  preset('glass-clean', '通透悬浮', '磨砂半透 / 纯白高亮 / 现代圆角', {
    background: 'rgba(255, 255, 255, 0.08)',
    border: 'rgba(255, 255, 255, 0.25)',
    text: '#ffffff',
    borderWidth: 1,
    radius: 8,
    countdown: '#30d158',
  }),
];
