// Declares only what is used. The package's own types would add all names of the browser to the code for Node.
declare module 'jsdom' {
  import type { WindowLike } from 'dompurify'

  export class JSDOM {
    constructor(html?: string)
    readonly window: WindowLike
  }
}
