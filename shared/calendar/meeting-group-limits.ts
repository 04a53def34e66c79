/** Limits of a meeting's group chat: the length of its name and the number of guests. */
export const MEETING_GROUP_TITLE_MAX = 512
export const MEETING_GROUP_GUESTS_MAX = 500
