// Builds the document in which the agent's code for a widget runs. Its frame may run scripts and do nothing else.

import { CSS_VARS } from './widget-style.ts'

const SVG_STYLE = `html, body { overflow: hidden; }
svg {
  display: block;
  max-width: 100%;
  height: auto;
  background: transparent !important;
  font: inherit;
}
svg text { font: inherit; }`

const HTML_STYLE = `*, *::before, *::after { box-sizing: inherit; }
svg, svg text { font: inherit; }`

/** Runs inside the widget: reports its height to the card, and offers `sendPrompt` to the agent's code. */
export const HELPER_SCRIPT = `
function sendPrompt(text) {
  parent.postMessage({ type: 'viriroro_visualize_send_prompt', text: String(text) }, '*')
}

// How far content outside the layout reaches, such as an open menu. It is remembered, because the card grows by it and the
// next measurement would no longer see it.
let _reach = 0

function _reportHeight() {
  const root = document.documentElement
  // The scroll height of a root is never less than the height of its frame, so with that alone a card could only grow.
  const content = Math.max(document.body?.scrollHeight ?? 0, root.offsetHeight)
  if (root.scrollHeight > Math.max(root.clientHeight, content)) _reach = root.scrollHeight
  const height = Math.max(content, _reach, 100)
  parent.postMessage({ type: 'viriroro_visualize_height', height }, '*')
}

addEventListener('load', () => {
  _reportHeight()
  if (window.ResizeObserver) new ResizeObserver(_reportHeight).observe(document.body)
})
addEventListener('resize', _reportHeight)
`

export const buildWidgetDoc = (widgetCode: string, theme: 'light' | 'dark'): string => `<!DOCTYPE html>
<html data-theme="${theme}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1.0">
<meta name="color-scheme" content="${theme}">
<style>
${CSS_VARS}
:root { color-scheme: ${theme}; }
html, body {
  margin: 0;
  padding: 0;
  background: transparent !important;
  box-sizing: border-box;
  font-family: ${fontStack()};
}
${widgetCode.trimStart().startsWith('<svg') ? SVG_STYLE : HTML_STYLE}
</style>
<script>${HELPER_SCRIPT}</script>
</head>
<body>${widgetCode}</body>
</html>`

/** The fonts of the UI, including those for the script of the user's language. */
const fontStack = (): string => getComputedStyle(document.documentElement).getPropertyValue('--font-ui')
