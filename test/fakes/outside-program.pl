#!/usr/bin/perl
# Stands in for the program under whose name it is linked; see `outside-program.ts`. The command line tool starts dozens of
# programs in a row, and with a script for Node that would take longer than all its own work.
use strict;
use warnings;

my ($folder, $name) = $0 =~ m{^(.*)/bin/([^/]+)$};
my $call = join ' ', $name, @ARGV;
open my $log, '+>>', "$folder/calls" or die "$folder/calls: $!";
syswrite $log, join("\0", $call, map { "$_=$ENV{$_}" } keys %ENV) . "\0\n";

open my $answers, '<', "$folder/answers" or exit;
local $/;
my @fields = split /\0/, <$answers>, -1;
while (my ($pattern, $from, $code, $out, $err) = splice @fields, 0, 5) {
    next if $call !~ $pattern;
    seek $log, 0, 0;
    next if $from > grep { (split /\0/)[0] =~ $pattern } split /\0\n/, <$log>;
    print $out;
    print STDERR $err;
    exit $code;
}
