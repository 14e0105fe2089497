// What runs first in the programs of Windows, which are a Node.js with this script inside: it finds the program's own
// code beside it. Both programs are the same file under two names.
const { spawn } = require('node:child_process');
const { homedir } = require('node:os');
const { basename, dirname, join, relative } = require('node:path');
const { pathToFileURL } = require('node:url');
const { constants, Script } = require('node:vm');

// The program stands in the place of the script, too.
process.argv.splice(1, 1);
// `fork` names the options of Node.js ahead of the script. This program has them already.
while (process.send && process.argv[1]?.startsWith('--')) process.argv.splice(1, 1);

const folder = dirname(process.execPath);
if (process.send)
  run(process.argv[1] ?? ''); // Started by `fork`, which names the script.
else if (basename(process.execPath).toLowerCase() === 'moxtrel_tool.exe') runAs(join(folder, 'engine.js'));
else if (process.env['UV_THREADPOOL_SIZE']) runAs(join(folder, 'app/main.js'));
else startWithMoreThreads();

/** @param {string} script */
function runAs(script) {
  process.argv.splice(1, 0, script);
  run(script);
}

/** A script inside a program can itself import nothing but modules of Node.js. @param {string} script */
function run(script) {
  const importModule = new Script('(url) => import(url)', {
    importModuleDynamically: constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
  }).runInThisContext();
  importModule(pathToFileURL(script).href);
}

/**
 * Every access to a share that hangs keeps a thread: with the usual four, the application could soon read no file at
 * all. On Windows a process can't change the number for itself.
 */
function startWithMoreThreads() {
  const env = { ...process.env, UV_THREADPOOL_SIZE: '16' };
  // Shortcuts on the desktop start us in our own folder. A program that opens a sheet for us would inherit it, and as long
  // as it runs no update could replace the folder.
  const cwd = relative(folder, process.cwd()) ? process.cwd() : homedir();
  spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: 'ignore', env, cwd }).unref();
}
