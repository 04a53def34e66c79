// Writes log files to which several threads append. Every line arrives whole: a thread writes all its waiting lines at
// once, and the system puts the writes of several threads one behind the other.

import {
  closeSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  write,
  writeSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'

export type LogLevel = 'debug' | 'info' | 'warn' | 'error'

export type LogEntry = Readonly<{ level: LogLevel; channel: string; text: string; at?: Date }>

export type LogFileOptions = Readonly<{
  path: string
  /** Whether this thread renames full files and deletes old ones. Only one does, and the others follow. */
  rotates: boolean
  maximumBytes?: number
}>

export type LogFile = Readonly<{
  write(entry: LogEntry): void
  /**
   * Writes the waiting lines before it returns; this also happens when the process or the thread ends. Lines that the
   * system is writing at that moment may end up behind them.
   */
  flush(): void
  close(): Promise<void>
}>

const HOUR_MS = 3_600_000
const RETENTION_MS = 72 * HOUR_MS
/** The age at which a file is renamed even if it is small. Otherwise its first lines would outlive the retention. */
const ROTATION_AGE_MS = 24 * HOUR_MS
const ROTATION_BYTES = 10 * 1024 * 1024
const MAXIMUM_WAITING_LINES = 1000
const MAXIMUM_WAITING_LENGTH = 1024 * 1024
const WRITE_DELAY_MS = 100

const writeInBackground = promisify(write)

export const openLogFile = (options: LogFileOptions): LogFile => new AppendedFile(options)

/** Formats an entry as one line, so that no text from outside can pass for an entry of its own. */
export const formatLogLine = ({ level, channel, text, at = new Date() }: LogEntry): string =>
  `${timestamp(at)} ${level} ${channel} ${text.replace(/[\0-\x08\n-\x1f\x7f-\x9f\u2028\u2029]/g, escapeCharacter)}\n`

const escapeCharacter = (character: string): string =>
  character === '\n' ? '\\n' : `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`

const timestamp = (at: Date): string => {
  const padTwoDigits = (value: number) => String(value).padStart(2, '0')
  const date = `${at.getFullYear()}-${padTwoDigits(at.getMonth() + 1)}-${padTwoDigits(at.getDate())}`
  const time = `${padTwoDigits(at.getHours())}:${padTwoDigits(at.getMinutes())}:${padTwoDigits(at.getSeconds())}`
  return `${date} ${time}.${String(at.getMilliseconds()).padStart(3, '0')}`
}

type Batch = Readonly<{ lines: number; reportedLost: number; bytes: Buffer }>

class AppendedFile implements LogFile {
  readonly #options: LogFileOptions
  readonly #flushAtExit = () => this.flush()
  #waiting: string[] = []
  #waitingLength = 0
  #timer: NodeJS.Timeout | undefined
  #opened: Readonly<{ descriptor: number; inode: number }> | undefined
  /** The write that is running. The open file must not change until it has ended. */
  #writing: Promise<void> | undefined
  #lostLines = 0
  #nextCleaningMs = 0
  #begun: Readonly<{ inode: number; atMs: number }> | undefined

  constructor(options: LogFileOptions) {
    this.#options = options
    process.on('exit', this.#flushAtExit)
  }

  write(entry: LogEntry): void {
    const line = formatLogLine(entry)
    this.#waiting.push(line)
    this.#waitingLength += line.length
    const isFull =
      this.#waiting.length >= MAXIMUM_WAITING_LINES || this.#waitingLength >= MAXIMUM_WAITING_LENGTH
    if (isFull) this.flush()
    else this.#schedule()
  }

  flush(): void {
    const batch = this.#takeBatch()
    if (batch.lines === 0) return
    try {
      writeWhole(this.#descriptor(), batch.bytes)
      this.#lostLines -= batch.reportedLost
    } catch {
      this.#lostLines += batch.lines
    }
  }

  async close(): Promise<void> {
    process.off('exit', this.#flushAtExit)
    await this.#writing
    this.flush()
    this.#release()
  }

  #schedule(): void {
    if (this.#writing) return
    this.#timer ??= setTimeout(() => {
      this.#writing = this.#writeBatch().finally(() => {
        this.#writing = undefined
        if (this.#waiting.length > 0) this.#schedule()
      })
    }, WRITE_DELAY_MS).unref()
  }

  /** Writes in the background, so that a slow disk does not hold up the thread. */
  async #writeBatch(): Promise<void> {
    const batch = this.#takeBatch()
    try {
      const descriptor = this.#descriptor()
      const { bytesWritten } = await writeInBackground(descriptor, batch.bytes)
      writeWhole(descriptor, batch.bytes.subarray(bytesWritten))
      this.#lostLines -= batch.reportedLost
    } catch {
      this.#lostLines += batch.lines
    }
  }

  /**
   * Takes the waiting lines. Lines that a full disk has refused cannot be logged, but the next line that gets through
   * tells their number.
   */
  #takeBatch(): Batch {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const lines = this.#waiting
    this.#waiting = []
    this.#waitingLength = 0
    const reportedLost = this.#lostLines
    const report = {
      level: 'error',
      channel: 'log',
      text: `[LogFile] lines lost count:${reportedLost}`,
    } as const
    const text = (reportedLost > 0 ? formatLogLine(report) : '') + lines.join('')
    return { lines: lines.length, reportedLost, bytes: Buffer.from(text) }
  }

  /** Returns the file that lies at the path now, which may have been renamed since the last write. */
  #descriptor(): number {
    if (this.#writing && this.#opened) return this.#opened.descriptor
    const { path, rotates } = this.#options
    mkdirSync(dirname(path), { recursive: true })
    if (rotates) this.#rotateWhenDue()
    const inode = statSync(path, { throwIfNoEntry: false })?.ino
    if (this.#opened && this.#opened.inode === inode) return this.#opened.descriptor
    this.#release()
    const descriptor = openSync(path, 'a', 0o600)
    this.#opened = { descriptor, inode: fstatSync(descriptor).ino }
    return descriptor
  }

  #rotateWhenDue(): void {
    const { path, maximumBytes = ROTATION_BYTES } = this.#options
    const file = statSync(path, { throwIfNoEntry: false })
    const now = Date.now()
    if (file && this.#begun?.inode !== file.ino)
      this.#begun = { inode: file.ino, atMs: readFirstTimestamp(path) ?? now }
    if (file && (file.size >= maximumBytes || now - (this.#begun?.atMs ?? now) >= ROTATION_AGE_MS))
      renameSync(path, freeNameBeside(path, new Date(now)))
    if (now < this.#nextCleaningMs) return
    this.#nextCleaningMs = now + HOUR_MS
    deleteRotatedFiles(path, rotated => now - rotated.mtimeMs >= RETENTION_MS)
  }

  #release(): void {
    if (this.#opened) closeSync(this.#opened.descriptor)
    this.#opened = undefined
  }
}

/**
 * Reads when the first line was written. The file's creation time is not reliable: some file systems have none, and
 * Windows gives a new file that of the one that has just been renamed.
 */
const readFirstTimestamp = (path: string): number | undefined => {
  const text = Buffer.alloc(timestamp(new Date()).length)
  const descriptor = openSync(path, 'r')
  try {
    readSync(descriptor, text)
  } finally {
    closeSync(descriptor)
  }
  return Date.parse(text.toString().replace(' ', 'T')) || undefined
}

const writeWhole = (descriptor: number, bytes: Buffer): void => {
  let written = 0
  while (written < bytes.length) written += writeSync(descriptor, bytes, written)
}

const freeNameBeside = (path: string, at: Date): string => {
  const stem = `${path}.${timestamp(at).replaceAll(':', '').replace(' ', 'T')}`
  let name = stem
  for (let copy = 2; existsSync(name); copy++) name = `${stem}-${copy}`
  return name
}

const deleteRotatedFiles = (path: string, isOld: (file: Stats) => boolean): void => {
  const folder = dirname(path)
  const rotated = readdirSync(folder, { withFileTypes: true }).filter(
    entry => entry.isFile() && entry.name.startsWith(`${basename(path)}.`),
  )
  for (const { name } of rotated) {
    const file = join(folder, name)
    if (isOld(statSync(file))) rmSync(file, { force: true })
  }
}
