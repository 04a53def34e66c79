// The script that runs in the frame of every widget: it tells the card how high the widget is, and gives the agent's code
// one function of ours.

export const HELPER_SCRIPT = `
function sendPrompt(text) {
  parent.postMessage({ type: 'viriroro_visualize_send_prompt', text: String(text) }, '*')
}

// How far the widget reaches with what does not take part in its layout, such as a menu that hangs out of it. The card
// then grows, and that alone would hide it from the next measurement.
let _reach = 0

function _reportHeight() {
  const root = document.documentElement
  // A root never scrolls less than its frame is high, so by that alone a card could grow and never shrink.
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
