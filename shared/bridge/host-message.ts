/**
 * Type of the messages that the UI sends to the embedded page of the agent:
 * `frame.contentWindow.postMessage({ type, message }, origin)`.
 */
export const HOST_MESSAGE = 'vedovud-host-message'
