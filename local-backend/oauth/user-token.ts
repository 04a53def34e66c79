import { randomText } from '../http/random-text.ts'

/** Identifies the user on pages that the application opens in a browser that is not signed in. */
export const userToken = () => ({ value: randomText() })
