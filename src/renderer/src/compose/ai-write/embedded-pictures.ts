// The assistant reads a message for its text. The pictures inside its HTML can be a hundred times as long, and the
// server would refuse them or read them for minutes.

const EMBEDDED_FILE = /data:[\w.+-]+\/[\w.+-]+(?:;[\w.=-]+)*;base64,[\w+/=%\s-]+/gi

/** They keep their places and descriptions. */
export const leaveOutEmbeddedPictures = (html: string): string => html.replace(EMBEDDED_FILE, '')
