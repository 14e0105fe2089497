import { APP_ORIGIN, localFileAddress } from '../../../shared/address.ts';
import { createBridge } from './bridge.ts';
import { learnPathsFirst } from './files.ts';
import { fetchLocalFilesDirectly } from './localFetch.ts';
import { createWire } from './wire.ts';

export interface PageScript {
  /** The bundle of a page interface script: it finds its interface under the name `hostPage`. */
  readonly source: string;
  readonly arguments: Readonly<Record<string, string>>;
  /** Name under which the browser lays the way to the host on every page, until this script takes it away. */
  readonly binding: string;
}

/**
 * The script that runs in every document before the document's own scripts. The way to the host stays in its
 * closure: the page finds neither it nor `hostPage`, and frames within the page get nothing at all.
 */
export function pageScriptSource(script: PageScript): string {
  const preparation = `
    const toHost = page[${JSON.stringify(script.binding)}];
    delete page[${JSON.stringify(script.binding)}];
    if (!toHost || page.top !== page) return null;
    const bridge = (${createBridge})(page, toHost, ${JSON.stringify(script.arguments)}, ${createWire});
    // The one way to hand the host an object of the page: it reads what is written to the console.
    page.console.debug(bridge.receiver);
    if (page.location.origin === ${JSON.stringify(APP_ORIGIN)}) {
      (${learnPathsFirst})(page, bridge.learnPaths);
      (${fetchLocalFilesDirectly})(page, ${JSON.stringify(localFileAddress(''))}, bridge.openLocalFile);
    }
    return bridge.hostPage;`;
  return `(() => {
  const page = globalThis;
  const hostPage = (() => {
    ${withNamingHelpers(preparation)}
  })();
  if (!hostPage) return;
  (() => {
    ${script.source}
  })();
})();
//# sourceURL=host-page-script.js`;
}

/** The bundler wraps functions in calls of a helper that keeps their names; text taken from them needs it too. */
export function withNamingHelpers(source: string): string {
  const names = new Set(source.match(/\b__name\d*\b/g));
  return [...names].map((name) => `const ${name} = (named) => named;\n`).join('') + source;
}
