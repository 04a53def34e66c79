// The document in which the agent's code for a widget runs. Its frame may run scripts and do nothing else.

import { HELPER_SCRIPT } from './widget-script.ts'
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

/** The fonts of the UI, with those of the user's script in their place. */
const fontStack = (): string => getComputedStyle(document.documentElement).getPropertyValue('--font-ui')
