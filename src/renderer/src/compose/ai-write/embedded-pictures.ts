// Leaves embedded pictures out of what the assistant reads. They can be a hundred times as long as the text, and the
// server would refuse them or read them for minutes.

const EMBEDDED_FILE = /data:[\w.+-]+\/[\w.+-]+(?:;[\w.=-]+)*;base64,[\w+/=%\s-]+/gi

/** The pictures keep their places and descriptions. */
export const removeEmbeddedPictures = (html: string): string => html.replace(EMBEDDED_FILE, '')
