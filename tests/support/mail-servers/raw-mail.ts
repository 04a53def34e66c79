// Messages written byte by byte, as broken mailers write them.

/** Lines joined by CR LF; texts are written as UTF-8. */
export const rawMail = (...lines: readonly (string | Buffer)[]): Buffer =>
  Buffer.concat(lines.flatMap(line => [Buffer.from(line), Buffer.from('\r\n')]))

export const multipart = (subtype: string, ...parts: readonly Buffer[]): Buffer =>
  rawMail(
    `Content-Type: multipart/${subtype}; boundary="${subtype}"`,
    '',
    ...parts.flatMap(part => [`--${subtype}`, part]),
    `--${subtype}--`,
  )

/** Multiparts inside one another, none of them closed. */
export const nestedParts = (depth: number): Buffer =>
  Buffer.from(
    Array.from(
      { length: depth },
      (_, level) => `Content-Type: multipart/mixed; boundary=b${level}x\r\n\r\n--b${level}x\r\n`,
    ).join(''),
  )
