/**
 * Takes out of foreign HTML what the sandbox and the policy of its frame let through. It works on the text alone, so
 * that no odd markup can hide anything.
 */
export const disarmMarkup = (html: string): string =>
  html
    // A policy that allows pictures from a host allows a prefetch from it too. No `link` has a use in the frame.
    .replace(/<link(?=[\s/>])/gi, '<meta')
    // A closed shadow root or an inner frame would hide its content from us. As text the character reference reads
    // the same; in the name of an attribute it is not decoded.
    .replace(/s(?=hadowrootmode|rcdoc)/gi, letter => `&#${letter.charCodeAt(0)};`)
