// Describes in words which scripts held up a frame. The types follow the Long Animation Frames API, which the DOM types
// do not have yet.

export type FrameScript = Readonly<{
  duration: number
  invoker?: string
  invokerType?: string
  sourceURL?: string
  sourceFunctionName?: string
  sourceCharPosition?: number
  forcedStyleAndLayoutDuration?: number
}>

export type LongFrame = Readonly<{
  startTime: number
  duration: number
  blockingDuration?: number
  /** 0 when the frame drew nothing. */
  renderStart?: number
  styleAndLayoutStart?: number
  scripts?: readonly FrameScript[]
}>

const SYMPTOM_MAX_SCRIPTS = 3
const MAX_SCRIPT_LINES = 10

const longestFirst = (scripts: readonly FrameScript[]): readonly FrameScript[] =>
  scripts.toSorted((one, other) => other.duration - one.duration)

const functionNameOf = ({ sourceFunctionName, invoker }: FrameScript): string =>
  sourceFunctionName || invoker || 'anonymous'

/** Returns the time from the start of the frame to a mark in it, in whole milliseconds, or -1 without a mark. */
export const offsetInFrame = ({ startTime }: LongFrame, mark: number | undefined): number =>
  mark ? Math.round(mark - startTime) : -1

/** The scripts that took longest, in one line without blanks. */
export const formatLoafAttribution = (
  scripts: readonly FrameScript[],
  maxScripts = SYMPTOM_MAX_SCRIPTS,
): string => {
  const replaceSeparators = (text: string) => text.replace(/[\s|]+/g, '_')
  const described = longestFirst(scripts)
    .slice(0, maxScripts)
    .map(script => {
      const file = script.sourceURL?.split('/').at(-1) || '?'
      const invokerType = replaceSeparators(script.invokerType ?? '?')
      const place = `${replaceSeparators(functionNameOf(script))}@${file}:${script.sourceCharPosition ?? -1}`
      return `${place}(${invokerType},${Math.round(script.duration)}ms)`
    })
  return described.join('|') || 'unavailable'
}

/** The frame in one line, then its scripts in a line each. */
export const formatLoafScriptsText = (frame: LongFrame): string => {
  const scripts = frame.scripts ?? []
  const summary = [
    'long_frame',
    `duration_ms:${Math.round(frame.duration)}`,
    `blocking_ms:${Math.round(frame.blockingDuration ?? -1)}`,
    `scripts:${scripts.length}`,
    `render_start_ms:${offsetInFrame(frame, frame.renderStart)}`,
    `style_layout_start_ms:${offsetInFrame(frame, frame.styleAndLayoutStart)}`,
  ].join(' ')
  const lines = longestFirst(scripts)
    .slice(0, MAX_SCRIPT_LINES)
    .map(script => {
      const place = `${script.sourceURL || '?'}:${script.sourceCharPosition ?? -1}`
      const forcedLayoutMs = Math.round(script.forcedStyleAndLayoutDuration ?? 0)
      const what = `${Math.round(script.duration)}ms ${script.invokerType ?? '?'} ${functionNameOf(script)}`
      return `  ${what} @ ${place} forced_layout_ms:${forcedLayoutMs}`
    })
  return [summary, ...lines].join('\n')
}
