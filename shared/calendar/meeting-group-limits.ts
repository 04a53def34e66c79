/** The group chat of a meeting has a name so long at most, and so many guests. */
export const MEETING_GROUP_TITLE_MAX = 512
export const MEETING_GROUP_GUESTS_MAX = 500
