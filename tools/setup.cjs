// Brings a fresh clone to the point where it can be built and run. What does so is loaded only by a Node.js that can
// read it: this file is written for old ones, too, which would else stop at the first word that they don't know.
const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);

if (major < 18 || (major === 18 && minor < 19)) {
  console.error(
    `Moxtrel Bridge is installed with Node.js 18.19 or newer; this is ${process.version}. ` +
      'Please install a newer one from nodejs.org, then start again.',
  );
  process.exit(1);
}
import('./install.js');
