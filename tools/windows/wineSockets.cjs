// Runs first in every Node.js under Wine, which refuses to connect a socket that is to be kept alive: `fetch` asks for that
// before it connects. Windows itself does both.
require('node:net').Socket.prototype.setKeepAlive = function () {
  return this;
};
