// Stands in for programs of Windows that don't run under Wine.
const { appendFileSync } = require('node:fs');
const { connect, Socket } = require('node:net');
const { basename } = require('node:path');

if (basename(process.execPath) === 'powershell.exe') noteRequest();
else beBrowser();

/** Does nothing, but writes down what it was asked. */
function noteRequest() {
  const request = Buffer.from(process.env['MOXTREL_REQUEST'] ?? '', 'base64').toString();
  if (request) appendFileSync(String(process.env['MOXTREL_REQUEST_LOG']), `${request}\n`);
}

/** A Linux browser at the other end of a loopback connection does the work (BrowserBridge.ts). */
function beBrowser() {
  const bridge = connect(Number(process.env['MOXTREL_BRIDGE_PORT']), '127.0.0.1');
  bridge.write(`${JSON.stringify(process.argv.slice(2))}\n`);
  new Socket({ fd: 3, readable: true, writable: false }).pipe(bridge).pipe(new Socket({ fd: 4, writable: true }));
  bridge.on('close', () => process.exit(0));
  bridge.on('error', () => process.exit(1));
}
