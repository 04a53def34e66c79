// How far ahead people can book.

/** "indefinite" has no end. */
export type BookingWindowType = 'rolling_days' | 'date_range' | 'indefinite'
