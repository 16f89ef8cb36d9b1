// The record of Cosmo Gate attempts. What others use is exported here.
export {};
