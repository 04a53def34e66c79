import { inDigits, inTwoDigits } from '#renderer/core/formats/digits.ts'

/** Minutes and seconds; there are no hours. */
export const formatPlayTime = (seconds: number): string => {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0
  return `${inDigits(Math.floor(whole / 60))}:${inTwoDigits(whole % 60)}`
}
