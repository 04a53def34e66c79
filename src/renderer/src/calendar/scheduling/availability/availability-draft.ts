// The hours of a week, and the days that differ from them, as the editor of a schedule shows them.

/** Times of a clock as a time field takes them: "09:00". */
export type WindowDraft = { startTime: string; endTime: string }

export type WeeklyDayDraft = {
  /** The server's word for the day, under which a schedule stores its hours. */
  key: string
  /** Names the day in "calendar.scheduling.days". */
  labelKey: string
  enabled: boolean
  /** A day that is switched off keeps its hours. */
  windows: WindowDraft[]
}

export type DateOverrideDraft = {
  /** Such as "2027-03-01". */
  date: string
  available: boolean
  windows: WindowDraft[]
}
