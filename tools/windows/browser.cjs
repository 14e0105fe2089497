// Stands in for the browser of Windows, which doesn't run under Wine: a Linux browser at the other end of a loopback
// connection does its work (BrowserBridge.ts).
const { connect, Socket } = require('node:net');

const bridge = connect(Number(process.env['MOXTREL_BRIDGE_PORT']), '127.0.0.1');
bridge.write(`${JSON.stringify(process.argv.slice(2))}\n`);
new Socket({ fd: 3, readable: true, writable: false }).pipe(bridge).pipe(new Socket({ fd: 4, writable: true }));
bridge.on('close', () => process.exit(0));
bridge.on('error', () => process.exit(1));
