// Builds messages byte by byte, as broken mail programs write them.

/** Joins lines with CR LF. Texts are encoded as UTF-8. */
export const rawMail = (...lines: readonly (string | Buffer)[]): Buffer =>
  Buffer.concat(lines.flatMap(line => [Buffer.from(line), Buffer.from('\r\n')]))

export const multipart = (subtype: string, ...parts: readonly Buffer[]): Buffer =>
  rawMail(
    `Content-Type: multipart/${subtype}; boundary="${subtype}"`,
    '',
    ...parts.flatMap(part => [`--${subtype}`, part]),
    `--${subtype}--`,
  )

/** Builds nested multiparts, none of which is closed. */
export const nestedParts = (depth: number): Buffer =>
  Buffer.from(
    Array.from(
      { length: depth },
      (_, level) => `Content-Type: multipart/mixed; boundary=b${level}x\r\n\r\n--b${level}x\r\n`,
    ).join(''),
  )
