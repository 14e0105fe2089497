// npm run stand-ins: plays the web service and the plug-in of the design application on this machine. It prints the
// two settings that lead an application to them when they stand before `npm run dev`, then whatever they hear, and
// takes orders, for instance
//   web.completeLogin()   web.disconnect()   web.unplug()   web.plugIn()   plugin.silence()
import { start } from 'node:repl';
import { importTypeScript } from './importTypeScript.js';

const { WebServiceStandIn } = await importTypeScript('app/testing/WebServiceStandIn.ts');
const { PluginStandIn } = await importTypeScript('app/testing/PluginStandIn.ts');

// The same ports each time, so that an application finds them again after a restart of theirs.
const web = await new WebServiceStandIn().open(Number(process.argv[2] ?? 50800));
const plugin = await new PluginStandIn().open(Number(process.argv[3] ?? 50801));
console.log(`QK_WEB_SERVICE='${web.setting}' QK_CEP_URL='${plugin.setting}'`);

const { context } = start({ prompt: '', ignoreUndefined: true }).on('exit', () => process.exit());
Object.assign(context, { web, plugin });
tell('web service', web.received);
tell('web service', web.requests);
tell('plug-in', plugin.received);
tell('plug-in', plugin.accessKeys);

/** Prints what is added to a list. @param {string} who @param {unknown[]} list */
function tell(who, list) {
  const push = list.push.bind(list);
  list.push = (...added) => {
    for (const one of added) console.log(who, one);
    return push(...added);
  };
}
