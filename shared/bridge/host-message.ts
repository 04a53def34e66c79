/**
 * What the UI tells the page of the agent that it embeds: `frame.contentWindow.postMessage({ type, message }, origin)`.
 */
export const HOST_MESSAGE = 'vedovud-host-message'
