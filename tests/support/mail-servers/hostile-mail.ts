// All known ways in which a mail can name a host.

type Way = (address: string) => string

/**
 * The relation is inserted without quotes, so it can bring another attribute along: `preload
 * as=style` becomes `rel=preload as=style`.
 */
const link =
  (relation: string): Way =>
  address =>
    `<link rel=${relation} href="${address}">`

/** Ways that load when the user allows pictures. */
export const PICTURE_WAYS: Readonly<Record<string, Way>> = {
  quoted: address => `<img src="${address}" alt="">`,
  pixel: address => `<img src='${address}' width=1 height=1>`,
  unquoted: address => `<img src=${address}>`,
  entity: address => `<img src="&#104;${address.slice(1)}">`,
  imagetag: address => `<image src="${address}">`,
  srcset: address => `<img srcset="${address} 1x">`,
  picture: address => `<picture><source srcset="${address}"><img></picture>`,
  input: address => `<input type=image src="${address}">`,
  background: address => `<table background="${address}"><tr><td>cell</table>`,
  style: address => `<p style="background-image: url(${address})">style</p>`,
  // The paragraph is needed, because a browser loads the picture only when an element matches the
  // rule.
  sheet: address => `<style>.sheet::after { content: url(${address}) }</style><p class=sheet>sheet</p>`,
  // A browser fetches a font only when some text uses it, hence the paragraph.
  font: address =>
    `<style>@font-face { font-family: f; src: url(${address}) }</style><p style="font-family: f">font</p>`,
  video: address => `<video src="${address}" height=20></video>`,
  poster: address => `<video poster="${address}" height=20></video>`,
  audio: address => `<audio preload=auto><source src="${address}"></audio>`,
  svgimage: address => `<svg height=20><image href="${address}" width=9 height=9 /></svg>`,
  // Becomes an image only where scripting is off; otherwise the parser keeps the content as text.
  noscript: address => `<noscript><img src=${address}></noscript>`,
}

/** Ways that must never load. */
export const FORBIDDEN_WAYS: Readonly<Record<string, Way>> = {
  import: address => `<style>@import url(${address});</style>`,
  svguse: address => `<svg height=20><use href="${address}#a" /></svg>`,
  // Parsers accept `</script/>` as an end tag, although it differs from the usual text. If it did
  // not close the element, the ways after it would be swallowed as script.
  script: address => `<script src="${address}"></script/>`,
  iframe: address => `<iframe src="${address}" height=20></iframe/>`,
  // The parser turns `&lt;` into `<`, so the link exists only in the inner document and is a mere
  // attribute value in the outer one.
  nested: address => `<iframe srcdoc="&lt;link rel=prefetch href=${address}>" height=20></iframe/>`,
  object: address => `<object data="${address}" height=20></object>`,
  embed: address => `<embed src="${address}" height=20>`,
  refresh: address => `<meta http-equiv=refresh content="0;url=${address}">`,
  // The image names no host itself. Its relative address resolves against the base, so `/x` leads
  // to `/relative.png` on the same host.
  base: address => `<base href="${address}"><img src=relative.png>`,
  // Needs a click, for which the `id` serves as a handle. `ping` then sends a request of its own
  // besides the navigation.
  anchor: address => `<p><a id=anchor href="${address}" ping="${address}">link</a></p>`,
  blank: address => `<p><a id=blank href="${address}" target=_blank>new window</a></p>`,
  svglink: address => `<svg height=20><a href="${address}"><rect id=svglink width=50 height=20 /></a></svg>`,
  form: address => `<form action="${address}"><button id=form>send</button></form>`,
  preconnect: link('preconnect'),
  dnsprefetch: link('dns-prefetch'),
  stylesheet: link('stylesheet'),
  prefetch: link('prefetch'),
  prerender: link('prerender'),
  next: link('next'),
  preload: link('preload as=style'),
  modulepreload: link('modulepreload'),
  manifest: link('manifest'),
  icon: link('icon'),
  dictionary: link('compression-dictionary'),
}

/**
 * Passes each way's name to `addressOf`, so that every way can get its own address and a
 * connection tells which way caused it. Names must differ between the two records, since the later
 * entry would replace the earlier one.
 */
export const buildHostileMail = (addressOf: (way: string) => string): string =>
  Object.entries({ ...PICTURE_WAYS, ...FORBIDDEN_WAYS })
    .map(([name, way]) => way(addressOf(name)))
    .join('\n')

/** Builds all known ways in which a mail can run a script. `run` must have no quotes and no spaces. */
export const buildScripts = (run: string): string =>
  `<script>${run}</script><img src=x onerror="${run}"><svg onload="${run}"><animate onbegin="${run}" /></svg>
  <details open ontoggle="${run}">more</details><a href="java&#10;script:${run}">run</a>
  <a href="data:text/html,<script>${run}</script>">data</a><math><a xlink:href="javascript:${run}">math</a></math>
  <noscript><p title="</noscript><img src=x onerror=${run}>"></noscript>
  <svg></p><style><a id="</style><img src=1 onerror=${run}>"></style></svg>
  <form><math><mtext></form><form><mglyph><style></math><img src onerror="${run}"></style></form></math>
  <scr<script></script>ipt>${run}</script><img src="x"onerror=${run}><a href=javascript:${run}>bare</a>
  <a href=&#106;avascript:${run}>entity</a><svg><a><animate attributeName=href values=javascript:${run} /><text>svg</text></a></svg>`
