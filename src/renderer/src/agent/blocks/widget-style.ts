// The style sheet that every widget of the agent begins with. The agent writes its widgets for these names and values, so
// they differ from the application's own tokens.

/** The colours of one hue, in the order of `STEPS`. */
type Ramp = readonly string[]

/**
 * The position links a step to its colour: the fourth colour of a ramp belongs to 400. A ramp
 * therefore needs exactly as many colours as there are steps; one more would be written as
 * `undefined`.
 */
const STEPS: readonly number[] = [50, 100, 200, 400, 600, 800, 900]

/**
 * Each ramp runs from light to dark, which the reversal for the dark theme relies on. A key
 * becomes part of the variable names and of a class name, so a new hue needs no other change,
 * while renaming one breaks widgets that use it.
 */
const RAMPS: Readonly<Record<string, Ramp>> = {
  blue: ['#EBF3FE', '#C5DDFC', '#92BEF8', '#0F7FFF', '#0561C5', '#053F7C', '#06294F'],
  green: ['#E5F8F1', '#B7EFD8', '#7DE0BA', '#10B981', '#088762', '#045A41', '#023A29'],
  amber: ['#FEF3D9', '#FCE0A0', '#FAC865', '#F59E0B', '#B16E03', '#6E4500', '#422900'],
  red: ['#FDE9E9', '#F9C2C2', '#F49595', '#EF4444', '#C41B1B', '#821212', '#520B0B'],
  purple: ['#F0EAFE', '#D5C2FB', '#B59AF8', '#8B5CF6', '#6431D2', '#441E8E', '#2A1259'],
  teal: ['#DEF7F4', '#A6EBE2', '#6BDCCD', '#14B8A6', '#0D8779', '#075A50', '#043934'],
  coral: ['#FEE7EB', '#FCC0CA', '#FA98A8', '#FB7185', '#D14258', '#8C2336', '#5A111F'],
  pink: ['#FCE4F1', '#F7BAD9', '#F18BBE', '#EC4899', '#B81F75', '#7B0F4D', '#4D0530'],
  gray: ['#F3F4F6', '#E5E7EB', '#CBD0D7', '#6B7280', '#4A4F58', '#2A2D33', '#16181B'],
}

/**
 * Names are given after `order` has run, so a reversed ramp keeps the names and swaps the colours.
 * `--color-cat-blue-50` is #EBF3FE as written and #06294F reversed; 400, in the middle, stays the
 * same.
 */
const writeRamps = (order: (ramp: Ramp) => Ramp): string =>
  Object.entries(RAMPS)
    .flatMap(([hue, ramp]) =>
      order(ramp).map((color, index) => `--color-cat-${hue}-${STEPS[index]}: ${color};`),
    )
    .join('\n  ')

/**
 * Written once for both themes, because the variables are resolved where a class is used. Fill and
 * stroke serve SVG shapes, the other properties HTML elements. Text in a shape would inherit the
 * pale fill of step 50 and vanish, so it takes `currentColor`, which is step 800.
 */
const COLOR_CLASSES = Object.keys(RAMPS)
  .map(
    hue => `.c-${hue} {
  fill: var(--color-cat-${hue}-50);
  stroke: var(--color-cat-${hue}-600);
  color: var(--color-cat-${hue}-800);
  background-color: var(--color-cat-${hue}-50);
  border-color: var(--color-cat-${hue}-600);
}
.c-${hue} text {
  fill: currentColor;
  stroke: none;
}`,
  )
  .join('\n')

/**
 * The dark block repeats just what differs, so sizes, spacing and radii come from the first block.
 * Its attribute selector is the more specific one and wins over plain `:root` as soon as the
 * document has `data-theme="dark"`. The text is put together when the module loads, so the
 * constants above must stay above.
 */
export const CSS_VARS = `:root {
  --color-brand-primary: #232425;
  --color-brand-secondary: #0F7FFF;
  --color-bg-page: #FFFFFF;
  --color-bg-surface: #FAFAFA;
  --color-bg-subtle: #F5F5F5;
  --color-text-primary: #232425;
  --color-text-secondary: #606366;
  --color-text-tertiary: #909499;
  --color-text-disabled: #C4C7CC;
  --color-text-link: #0F7FFF;
  --color-text-on-brand: #FFFFFF;
  --color-success: #10B981;
  --color-warning: #F59E0B;
  --color-error: #EF4444;
  --color-info: #3B82F6;
  --color-border-default: #EAEAEA;
  --color-border-strong: #D0D3D8;
  --color-border-subtle: #F2F2F2;
  --color-border-brand: #0F7FFF;
  --color-border-error: #EF4444;
  --color-border-success: #10B981;
  --space-4: 4px;
  --space-8: 8px;
  --space-12: 12px;
  --space-16: 16px;
  --space-20: 20px;
  --space-24: 24px;
  --space-32: 32px;
  --space-48: 48px;
  --text-h1: 36px;
  --text-h2: 28px;
  --text-h3: 22px;
  --text-h4: 18px;
  --text-body: 16px;
  --text-small: 14px;
  --text-caption: 12px;
  --radius-4: 4px;
  --radius-8: 8px;
  --radius-12: 12px;
  --border-width-1: 1px;
  --border-width-2: 2px;
  --shadow-sm: 0 1px 2px rgb(0 0 0 / 5%);
  --shadow-md: 0 4px 6px rgb(0 0 0 / 7%);
  --shadow-lg: 0 10px 15px rgb(0 0 0 / 10%);
  ${writeRamps(ramp => ramp)}
}
${COLOR_CLASSES}
:root[data-theme="dark"] {
  --color-brand-primary: #EDEDEF;
  --color-brand-secondary: #5AA8FF;
  --color-bg-page: #1F1F1F;
  --color-bg-surface: #252525;
  --color-bg-subtle: #2B2B2B;
  --color-text-primary: #EDEDEF;
  --color-text-secondary: #C3C2C8;
  --color-text-tertiary: #9C9AA3;
  --color-text-disabled: #6E6C75;
  --color-text-link: #6DB2FF;
  --color-text-on-brand: #17181A;
  --color-success: #34D399;
  --color-warning: #FBBF24;
  --color-error: #F87171;
  --color-info: #60A5FA;
  --color-border-default: #3D3D3D;
  --color-border-strong: #5C5C61;
  --color-border-subtle: #303030;
  --color-border-brand: #5AA8FF;
  --color-border-error: #F87171;
  --color-border-success: #34D399;
  --shadow-sm: 0 1px 2px rgb(0 0 0 / 30%);
  --shadow-md: 0 4px 6px rgb(0 0 0 / 35%);
  --shadow-lg: 0 10px 15px rgb(0 0 0 / 45%);
  ${writeRamps(ramp => ramp.toReversed())}
}`
