// Names that finished modules call and no module defines yet: each gives the harmless answer.
// Whoever builds the real one deletes its line here.


