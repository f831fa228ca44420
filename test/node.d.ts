// What tests use of Node, loosely typed: the full types of Node would replace those of the browser's timers.
declare module 'node:*';
declare var Buffer: any;
declare var process: any;
