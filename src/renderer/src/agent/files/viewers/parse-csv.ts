export type CsvTable = Readonly<{
  header: readonly string[]
  /** Each row has as many cells as the file gives it. */
  rows: readonly (readonly string[])[]
}>

/** Where numbers use a decimal comma, spreadsheets separate cells with semicolons. */
export const findDelimiter = (text: string): ',' | ';' => {
  const firstLine = /^.*/.exec(text)?.[0].replace(/"[^"]*"/g, '') ?? ''
  return firstLine.includes(';') && !firstLine.includes(',') ? ';' : ','
}

export const parseCsv = (text: string, delimiter: string): CsvTable => {
  const rows: string[][] = []
  let row: string[] = []
  let field = ''
  /** The beginning of the text that is not yet part of the field. */
  let start = 0
  let isQuoted = false
  const takeUntil = (end: number): void => {
    field += text.slice(start, end)
    start = end + 1
  }

  for (let index = 0; index < text.length; index++) {
    const sign = text[index]
    if (sign === '"') {
      takeUntil(index)
      // A doubled quotation mark stands for a single one. The second one begins the next part of the field.
      if (isQuoted && text[index + 1] === '"') index++
      else isQuoted = !isQuoted
    } else if (!isQuoted && sign === '\r') takeUntil(index)
    else if (!isQuoted && (sign === delimiter || sign === '\n')) {
      takeUntil(index)
      row.push(field)
      field = ''
      if (sign === '\n') {
        rows.push(row)
        row = []
      }
    }
  }
  takeUntil(text.length)
  if (field || row.length > 0) rows.push([...row, field])
  const [header = [], ...body] = rows
  return { header, rows: body }
}
