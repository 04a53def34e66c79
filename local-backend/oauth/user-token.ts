import { randomText } from '../http/random-text.ts'

/** Names the user to a page that the application opens in a browser without a sign-in. */
export const userToken = () => ({ value: randomText() })
