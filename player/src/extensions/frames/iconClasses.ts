import { glyphNamed, ICON_NAMES } from '#core';

let areThere = false;

/** Adds a CSS class for each icon that authors can pick: "icon-" and its name. An icon is as large as the text. */
export function provideIconClasses(): void {
  if (areThere) return;
  areThere = true;
  document.head.appendChild(document.createElement('style')).append(ICON_NAMES.map(ruleOf).join('\n'));
}

function ruleOf(name: string): string {
  const { line, solid } = glyphNamed(name)!;
  const stroke = 'fill="none" stroke="#000" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"';
  const paths = [line && `<path d="${line}" ${stroke}/>`, solid && `<path d="${solid}" fill-rule="evenodd"/>`];
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24">${paths.join('')}</svg>`;
  return `.icon-${name}::before {
    content: ''; display: inline-block; width: 1em; height: 1em; vertical-align: -0.125em; background: currentColor;
    -webkit-mask: url("data:image/svg+xml,${encodeURIComponent(picture)}") center / contain no-repeat;
  }`;
}
