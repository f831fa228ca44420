// The visual presets by number, how the console shows them, and the lyric colours it offers.

interface VisualPreset {
  /**
   * Not unique: presets 7 and 8 share one name, so a preset can't be looked up by it.
   */
  name: string;
  /**
   * For presets 7 and 8 this is the plain text that tells them apart.
   */
  desc: string;
  /** Markup for the card where plain text isn't enough. */
  nameHtml?: string;
  /**
   * Independent of nameHtml: preset 6 has only this one, preset 8 only nameHtml, preset 7 both. It
   * repeats the words of desc, so a change to one belongs in the other too.
   */
  descHtml?: string;
}

/**
 * A preset's number is its index here, and presetDisplayOrder refers to it: its second entry, 6,
 * is 安魂. An entry put in the middle would renumber those after it; new ones go at the end.
 */
const presetMeta: VisualPreset[] = [
  { name: 'nadri专辑封面', desc: '封面粒子 · 快速入场' },
  { name: '滚筒', desc: '隧道 · 沉浸感' },
  { name: '星球', desc: '星球 · 雕塑感' },
  { name: '虚空', desc: '无粒子 · 自定义背景' },
  { name: '唱片', desc: '唱片 · 圆形封面' },
  { name: '星河', desc: '壁纸粒子 · 音乐律动' },
  { name: '安魂', desc: '骷髅·OTA3X', descHtml: '骷髅·<span class="pc-ota3x">OTA3X</span>' },
  {
    name: '声廓流光',
    desc: '作者 Morvi',
    nameHtml: '声廓流光 <span class="pc-name-en">Sonic-Halmerisk</span>',
    descHtml: '作者 <span class="pc-author-morvi">Morvi</span>',
  },
  {
    name: '声廓流光',
    desc: '作者 Dwyre',
    nameHtml: '声廓流光 <span class="pc-name-en">Wallpaper Engine</span>',
  },
];

/**
 * Runs parallel to presetMeta, index by index, so both need the same length and order. The calls
 * work above presetIcon's declaration because function declarations are hoisted.
 */
const presetIcons = [
  presetIcon(2, '<path d="M3 7q4.5-4 9 0t9 0M3 12q4.5-4 9 0t9 0M3 17q4.5-4 9 0t9 0"/>'),
  presetIcon(2, '<circle cx="12" cy="12" r="9"/><circle cx="12" cy="12" r="5"/>', 12, 12, 1.5),
  presetIcon(2, '<circle cx="12" cy="12" r="9"/><path d="M3 12a9 4 0 0 0 18 0"/>'),
  presetIcon(1.8, '<circle cx="12" cy="12" r="9"/><path d="m5.6 5.6 12.8 12.8"/>'),
  presetIcon(
    1.8,
    '<circle cx="11" cy="13" r="8.5"/><circle cx="11" cy="13" r="3"/><path d="M17 3.5a5 5 0 0 1 4 4l-3.5 4"/>',
  ),
  presetIcon(1.8, '<path d="M2 12c3.5-7 6.5-7 10 0s6.5 7 10 0M2 12c3.5 7 6.5 7 10 0s6.5-7 10 0"/>', 12, 12, 1.6),
  presetIcon(1.75, '<path d="M10 2.5h4V7h4.5v4H14v10.5h-4V11H5.5V7H10z"/>'),
  presetIcon(1.6, '<path d="M3 10q4.5-4 9 0t9 0M3 14.5q4.5-4 9 0t9 0M3 19q4.5-4 9 0t9 0"/>', 19, 4, 1.3),
  presetIcon(1.55, '<path d="M3 20h18M3 16q4.5-4 9 0t9 0M3 11.5q4.5-4 9 0t9 0M5 5h7"/>', 18.5, 5, 1.3),
];

/** The order of the cards; presets that it leaves out follow by number. */
const presetDisplayOrder = [0, 6, 7, 8, 5, 4, 2, 1, 3];

/**
 * From pale to nearly black, so a chosen lyric colour isn't necessarily a light one.
 */
const lyricColorPresets = [
  { name: '雾蓝', color: '#a9b8c8' },
  { name: '银蓝', color: '#9db8cf' },
  { name: '冰川', color: '#7ec8d8' },
  { name: '青绿', color: '#66d2b5' },
  { name: '松针', color: '#7fa894' },
  { name: '月白', color: '#d7d2c4' },
  { name: '岩金', color: '#c3ae7c' },
  { name: '琥珀', color: '#d9a45f' },
  { name: '暮粉', color: '#c78aa4' },
  { name: '玫红', color: '#d76a8d' },
  { name: '烟紫', color: '#9b83d3' },
  { name: '电紫', color: '#8d70ff' },
  { name: '靛蓝', color: '#5e78d8' },
  { name: '海蓝', color: '#3c9fe0' },
  { name: '霓青', color: '#28c5c3' },
  { name: '夜绿', color: '#245c49' },
  { name: '酒红', color: '#6d1f35' },
  { name: '墨黑', color: '#111318' },
];

// A line drawing of 24 x 24 units, with a filled dot where `dotRadius` is given.
function presetIcon(width: number, lines: string, dotX = 0, dotY = 0, dotRadius = 0) {
  // A radius of 0 means no dot. The dot sets its own fill and stroke because the group around it
  // would otherwise draw it as a hollow ring.
  const dot = dotRadius ? `<circle cx="${dotX}" cy="${dotY}" r="${dotRadius}" fill="currentColor" stroke="none"/>` : '';
  // Widths are in viewBox units: at 18 pixels for 24 units, a width of 2 shows as 1.5 pixels. The
  // lines go in unescaped, so they must be well-formed SVG markup.
  return `<svg viewBox="0 0 24 24" width="18" height="18" aria-hidden="true">
    <g fill="none" stroke="currentColor" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round">${lines}${dot}</g>
  </svg>`;
}
